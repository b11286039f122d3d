#pragma once

#include "d3d/zemlayer_d3d.h"
#include "zem/layers/cpu/zempower.h"

namespace zem {

extern const ShaderTable kPowerShaderMapRGBA;

struct PowerWords {
  float shift;
  float power;
  float scale;
};

struct DeviceParamPower : DeviceParam {
  ConstantBuffer param_buffer;
};

// Unlike the twin it leaves a negative base as it is unless the power is whole, and reciprocals of
// numbers near 0 aren't limited.
template <int N>
class ZEMPowerD3D
    : public ZEMLayerD3DWithShaderMap<ZEMPower, DeviceParamPower, N, &kPowerShaderMapRGBA> {
 public:
  bool support_inplace() override { return false; }

 protected:
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamPower& state) override {
    const PowerWords words = {this->shift_, this->power_, this->scale_};
    return pass.Run({pass.in.GetSRV()}, {{1, pass.out.GetUAV()}},
                    {state.param_buffer.Holding(pass.device(), words)});
  }
};

}  // namespace zem
