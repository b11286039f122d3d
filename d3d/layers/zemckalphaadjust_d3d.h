/*
 * Declares the device layer that turns key distances into alpha. Dispatch puts the layer's ramps
 * into constant slot 0, the distance map into t0 and the output into u0, where AlphaAdjust expects
 * them.
 */
#pragma once

#include "d3d/layers/effect_d3d.h"
#include "zem/layers/cpu/zemckalphaadjust.h"

namespace zem {

extern const ShaderTable ckalphaadjust_rgba_shader_info;

template <int N>
class ZEMCKAlphaAdjustD3D
    : public ZEMEffectD3D<ZEMCKAlphaAdjust, N, &ckalphaadjust_rgba_shader_info> {
 protected:
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamEffect& state) override {
    return pass.Run({pass.in.GetSRV()}, {{0, pass.out.GetUAV()}},
                    {state.param_buffer.Holding(pass.device(), this->ramps())});
  }
};

}  // namespace zem
