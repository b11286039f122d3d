/*
 * Takes a run of neighbouring channels from its input, by a pass whose constants Dispatch
 * supplies.
 */
#pragma once

#include "d3d/layers/move_d3d.h"
#include "zem/layers/cpu/zemfetch.h"

namespace zem {

extern const ShaderTable kFetchShaderMapRGBA;

struct FetchWords {
  int32_t start;
  int32_t fetch_cnt;
};

struct DeviceParamFetch : DeviceParam {
  ConstantBuffer matrix_buffer;
};

template <int N>
class ZEMFetchD3D : public MoveD3D<ZEMFetch, DeviceParamFetch, N, &kFetchShaderMapRGBA> {
 protected:
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamFetch& state) override {
    // The output's channels set the count: start 4 with 8 output channels fetches channels 4 to
    // 11.
    const FetchWords words = {this->start_, pass.out.c()};
    return pass.Run({}, {{0, pass.in.GetUAV()}, {1, pass.out.GetUAV()}},
                    {state.matrix_buffer.Holding(pass.device(), words)});
  }
};

}  // namespace zem
