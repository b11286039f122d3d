/*
 * A channel shuffle layer that hands its group count to the program in a constant buffer, which is
 * kept in the device state between passes.
 */
#pragma once

#include "d3d/layers/move_d3d.h"
#include "zem/layers/cpu/zemshuffle.h"

namespace zem {

extern const ShaderTable kShuffleShaderMap;

struct DeviceParamShuffle : DeviceParam {
  ConstantBuffer matrix_buffer;
};

template <int N>
class ZEMShuffleD3D : public MoveD3D<ZEMShuffle, DeviceParamShuffle, N, &kShuffleShaderMap> {
 protected:
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamShuffle& state) override {
    // With 8 channels in 2 groups the words are {2, 4}. A group_ of 0 would divide by zero.
    const GroupWords words = {this->group_, pass.in.c() / this->group_};
    return pass.Run({pass.in.GetSRV()}, {{0, pass.out.GetUAV()}},
                    {HoldingOrLogging(state.matrix_buffer, pass.device(), words, kShuffleShaderMap,
                                      "zem.ZEMShuffleD3D")});
  }
};

}  // namespace zem
