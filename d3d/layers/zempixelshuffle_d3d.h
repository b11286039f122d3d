/*
 * Binds the input at t0, the output at u0 and the group size as constants for a single pixel
 * shuffle pass, on any platform_ but "cpu".
 */
#pragma once

#include "d3d/layers/move_d3d.h"
#include "zem/layers/cpu/zempixelshuffle.h"

namespace zem {

extern const ShaderTable kPixelShuffleShaderMap;

struct DeviceParamPixelShuffle : DeviceParam {
  ConstantBuffer matrix_buffer;
};

template <int N>
class ZEMPixelShuffleD3D
    : public MoveD3D<ZEMPixelShuffle, DeviceParamPixelShuffle, N, &kPixelShuffleShaderMap> {
 protected:
  bool IsSupported(const std::shared_ptr<ZEMRTResource>&, bool, const ZEMLayer::Tensors&) override {
    return this->platform_ != "cpu";
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamPixelShuffle& state) override {
    const GroupWords words = {this->group_, pass.in.c() / this->group_};
    return pass.Run({pass.in.GetSRV()}, {{0, pass.out.GetUAV()}},
                    {HoldingOrLogging(state.matrix_buffer, pass.device(), words,
                                      kPixelShuffleShaderMap, "zem.ZEMPixelShuffleD3D")},
                    GroupsFor(pass.in.dim(), pass.shader->program.group));
  }
};

}  // namespace zem
