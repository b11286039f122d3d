#pragma once

#include "d3d/zemlayer_d3d.h"

namespace zem {

inline constexpr Extent3 kEffectGroup = {32, 32, 1};

struct DeviceParamEffect : DeviceParam {
  ConstantBuffer param_buffer;
};

// The form of a ZEMEffectLayer. Its program reads the channels that it needs from slice 0.
template <class Twin, int N, const ShaderTable* kShaders, class State = DeviceParamEffect>
class ZEMEffectD3D : public ZEMLayerD3DWithShaderMap<Twin, State, N, kShaders> {
 protected:
  bool takes_more_channels() const override { return true; }
  ZEMErrorCode_ DispatchInplace(const LayerPass&, State&) override { return ZEM_NOT_SUPPORTED; }
};

}  // namespace zem
