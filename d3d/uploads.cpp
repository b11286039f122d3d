/*
 * Puts a layer's numbers on the device and gives back only a view, while the texture or buffer
 * behind it stays local to the function. Planes go into an RGBA texture, values per channel take
 * the same path as planes of 1 x 1, and plain floats get a buffer. The answer names the step that
 * stopped the upload.
 */
#include "d3d/uploads.h"

#include <limits>

#include "d3d/transfers.h"

namespace zem {

Upload UploadPlanes(ZEMRTResourceD3D& rt, std::span<const float> values,
                    const ZEMBlobDimension_& dim, ZEMDataType_ type,
                    Ref<ID3D11ShaderResourceView>& view) {
  view = nullptr;
  // Before the texture, whose size nobody has checked either.
  if (values.size() < 1.0 * dim.c * dim.h * dim.w) return Upload::kNotFilled;
  constexpr int kLongestSide = 6 * kMostGroups;  // beyond it the upload's dispatch runs nothing
  if (std::max(dim.w, dim.h) > kLongestSide) return Upload::kNoTexture;
  Ref<ID3D11Texture3D> texture;
  // Four channels share a slice, rounded up: 5 channels give (5 + 3) / 4 = 2. A negative count
  // becomes 0.
  if (!CreateRGBATexture(rt.device(), dim.w, dim.h, (std::max(dim.c, 0) + 3u) / 4, type, texture)) {
    return Upload::kNoTexture;
  }
  if (!UpdateD3dRGBATexture(rt.device(), rt.immediate_context(),
                            rt.GetUpdateRGBATextureShader(type), texture, values.data(), type,
                            dim.c)) {
    return Upload::kNotFilled;
  }
  return CreateSRV(rt.device(), texture, view) ? Upload::kDone : Upload::kNoView;
}

Upload UploadPerChannel(ZEMRTResourceD3D& rt, std::span<const float> values, ZEMDataType_ type,
                        Ref<ID3D11ShaderResourceView>& view) {
  // No tensor has more, and what is left over must not make the upload too large to run.
  constexpr size_t kMostChannels = 8192;
  if (values.size() == 1) {
    const float lanes[4] = {values[0], values[0], values[0], values[0]};
    // The value fills all four lanes of a single texel.
    return UploadPlanes(rt, lanes, {1, 4, 1, 1}, type, view);
  }
  // Of 9000 values 8192 are taken, which makes 2048 slices; UploadPlanes accepts more values than
  // it needs.
  const int channels = static_cast<int>(std::min(values.size(), kMostChannels));
  return UploadPlanes(rt, values, {1, channels, 1, 1}, type, view);
}

Upload UploadFloats(ZEMRTResourceD3D& rt, std::span<const float> values,
                    Ref<ID3D11ShaderResourceView>& view) {
  view = nullptr;
  Ref<ID3D11Buffer> buffer;
  // The size is tested before the cast, since 2^30 floats are 2^32 bytes, which would wrap to 0.
  const bool made =
      values.size_bytes() <= std::numeric_limits<uint32_t>::max() &&
      CreateBufferSRV(rt.device(), values.data(), static_cast<uint32_t>(values.size_bytes()),
                      ZEM_D3D_FP32, buffer, view);
  return made ? Upload::kDone : Upload::kNoView;
}

}  // namespace zem
