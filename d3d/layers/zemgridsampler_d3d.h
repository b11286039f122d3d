/*
 * Samples an image at the places a second input gives. Dispatch binds image, grid and output in
 * t0, t1 and u2, where the program looks for them, and passes no constants.
 */
#pragma once

#include "d3d/zemlayer_d3d.h"
#include "zem/layers/avx/zemgridsampler_avx.h"

namespace zem {

extern const ShaderTable kGridSamplerShaderMapRGBA;

struct DeviceParamGirdSampler : DeviceParam {};

template <int N>
class ZEMGridSamplerD3D : public ZEMLayerD3DWithShaderMap<ZEMGridSamplerAVX, DeviceParamGirdSampler,
                                                          N, &kGridSamplerShaderMapRGBA> {
 protected:
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamGirdSampler&) override {
    return pass.Run({pass.in.GetSRV(), pass.InputSRV(1)}, {{2, pass.out.GetUAV()}});
  }
};

}  // namespace zem
