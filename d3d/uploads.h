#pragma once

#include <memory>
#include <span>

#include "d3d/zemrtresource_d3d.h"

// How layers bring their numbers to the device. That happens before any input is checked, so the
// numbers may be missing or too few: nothing is read behind their end, and `view` is left empty on
// every failure, which a pass then answers.
namespace zem {

// Empty when the array is missing.
inline std::span<const float> Numbers(const std::shared_ptr<float>& array, int64_t count) {
  return {array.get(), static_cast<size_t>(array && count > 0 ? count : 0)};
}

// The step that failed.
enum class Upload { kDone, kNoTexture, kNotFilled, kNoView };

// Planes of `dim` in an RGBA texture, whose sides may be longer than a tensor's.
Upload UploadPlanes(ZEMRTResourceD3D& rt, std::span<const float> values,
                    const ZEMBlobDimension_& dim, ZEMDataType_ type,
                    Ref<ID3D11ShaderResourceView>& view);

// One value for each channel, in a texture of 1 x 1 x ceil(count / 4), for PerChannel and
// ChannelValues of texels.h. A single value serves all channels.
Upload UploadPerChannel(ZEMRTResourceD3D& rt, std::span<const float> values, ZEMDataType_ type,
                        Ref<ID3D11ShaderResourceView>& view);

// Floats that stay as they are, such as packed weights, in a buffer: view.row(0, 0) begins on a
// cache line.
Upload UploadFloats(ZEMRTResourceD3D& rt, std::span<const float> values,
                    Ref<ID3D11ShaderResourceView>& view);

}  // namespace zem
