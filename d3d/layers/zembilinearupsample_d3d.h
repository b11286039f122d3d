/*
 * Declares the device layer for bilinear resizing, which passes its sizes to the Resize program.
 * Dispatch binds the input as t0 and the output as u1, and fills one constant buffer with the
 * input size and corner flag and a second with the output size.
 */
#pragma once

#include "d3d/zemlayer_d3d.h"
#include "zem/layers/avx/zembilinearupsample_avx.h"

namespace zem {

extern const ShaderTable kBilinearUpsampleShaderMapRGBA;

// Resize unpacks these fields by position from constant slot 0, so their order matters.
struct BilinearInput {
  SizeInfo size;
  int32_t align_corners;
};

struct DeviceParamBilinearUnsample : DeviceParam {
  ConstantBuffer size_info_buffer;
  ConstantBuffer output_size_info;
};

template <int N>
class ZEMBilinearUnsampleD3D
    : public ZEMLayerD3DWithShaderMap<ZEMBilinearUpsampleAVX, DeviceParamBilinearUnsample, N,
                                      &kBilinearUpsampleShaderMapRGBA> {
 protected:
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamBilinearUnsample& state) override {
    const BilinearInput input = {SizeOf(pass.in), this->align_corners_};
    return pass.Run({pass.in.GetSRV()}, {{1, pass.out.GetUAV()}},
                    {state.size_info_buffer.Holding(pass.device(), input),
                     state.output_size_info.Holding(pass.device(), SizeOf(pass.out))});
  }
};

}  // namespace zem
