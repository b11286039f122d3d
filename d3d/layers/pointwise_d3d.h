#pragma once

#include "d3d/zemlayer_d3d.h"

namespace zem {

// A layer without parameters whose program makes u1 of u0.
template <class Twin, int N, const ShaderTable* kShaders>
class PointwiseD3D : public ZEMLayerD3DWithShaderMap<Twin, DeviceParam, N, kShaders> {
 public:
  bool support_inplace() override { return false; }

 protected:
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParam&) override {
    return pass.Run({}, {{0, pass.in.GetUAV()}, {1, pass.out.GetUAV()}});
  }
  ZEMErrorCode_ DispatchInplace(const LayerPass&, DeviceParam&) override {
    return ZEM_NOT_SUPPORTED;
  }
};

}  // namespace zem
