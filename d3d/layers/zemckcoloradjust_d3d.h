/*
 * Declares the device layer that joins spill removal and alpha. Input 0 is the image and input 1
 * the distance map; they must be bound in this order, because ColorAdjust reads them as t0 and t1.
 */
#pragma once

#include "d3d/layers/effect_d3d.h"
#include "zem/layers/cpu/zemckcoloradjust.h"

namespace zem {

extern const ShaderTable ckcoloradjust_rgba_shader_info;

template <int N>
class ZEMCKColorAdjustD3D
    : public ZEMEffectD3D<ZEMCKColorAdjust, N, &ckcoloradjust_rgba_shader_info> {
 protected:
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamEffect& state) override {
    return pass.Run({pass.in.GetSRV(), pass.InputSRV(1)}, {{0, pass.out.GetUAV()}},
                    {state.param_buffer.Holding(pass.device(), this->ramps())});
  }
};

}  // namespace zem
