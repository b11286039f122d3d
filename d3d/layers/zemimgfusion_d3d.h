/*
 * Runs image fusion as one pass, binding the layer's inputs in the order front, back, mask, which
 * is the order the blend reads them.
 */
#pragma once

#include "d3d/layers/effect_d3d.h"
#include "zem/layers/cpu/zemimgfusion.h"

namespace zem {

extern const ShaderTable imgfusion_shader_map;

template <int N>
class ZEMImgFusionD3D : public ZEMEffectD3D<ZEMImgFusion, N, &imgfusion_shader_map> {
 protected:
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamEffect&) override {
    return pass.Run({pass.in.GetSRV(), pass.InputSRV(1), pass.InputSRV(2)},
                    {{0, pass.out.GetUAV()}});
  }
};

}  // namespace zem
