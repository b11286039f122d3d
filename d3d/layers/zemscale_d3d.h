/*
 * A scale layer that keeps its factors and addends as textures in the device state.
 * InitDeviceParam fills them from the layer's numbers, and both kinds of pass then bind them,
 * factors before addends, as the program expects.
 */
#pragma once

#include "d3d/zemlayer_d3d.h"
#include "zem/layers/avx/zemscale_avx.h"

namespace zem {

extern const ShaderTable scale_rgba_shader_info;

struct DeviceParamScale : DeviceParam {
  ZEMErrorCode_ UploadNumbers(ZEMRTResourceD3D& rt, const ZEMScale& layer, ZEMDataType_ type);

  Ref<ID3D11ShaderResourceView> multiplier_srv;
  Ref<ID3D11ShaderResourceView> bias_srv;
};

template <int N>
class ZEMScaleD3D
    : public ZEMLayerD3DWithShaderMap<ZEMScaleAVX, DeviceParamScale, N, &scale_rgba_shader_info> {
 protected:
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamScale& state) override {
    return state.UploadNumbers(rt, *this, this->kDataType);
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamScale& state) override {
    return pass.Run({pass.in.GetSRV(), state.multiplier_srv, state.bias_srv},
                    {{1, pass.out.GetUAV()}});
  }
  // Without an input view the numbers move down to t0 and t1, and the output takes u0 instead of
  // u1.
  ZEMErrorCode_ DispatchInplace(const LayerPass& pass, DeviceParamScale& state) override {
    return pass.Run({state.multiplier_srv, state.bias_srv}, {{0, pass.out.GetUAV()}});
  }
};

}  // namespace zem
