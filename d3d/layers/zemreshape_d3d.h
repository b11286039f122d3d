/*
 * A reshape layer whose pass binds input and output alike for unordered access, at u0 and u1, and
 * needs no constants.
 */
#pragma once

#include "d3d/layers/move_d3d.h"
#include "zem/layers/cpu/zemreshape.h"

namespace zem {

extern const ShaderTable kReshapeShaderMapRGBA;

template <int N>
class ZEMReshapeD3D : public MoveD3D<ZEMReshape, DeviceParam, N, &kReshapeShaderMapRGBA> {
 protected:
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParam&) override {
    return pass.Run({}, {{0, pass.in.GetUAV()}, {1, pass.out.GetUAV()}});
  }
};

}  // namespace zem
