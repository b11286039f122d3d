/*
 * A sigmoid layer that takes its passes from PointwiseD3D and adds its shader table.
 */
#pragma once

#include "d3d/layers/pointwise_d3d.h"
#include "zem/layers/cpu/zemsigmoid.h"

namespace zem {

extern const ShaderTable kSigmoidShaderMapRGBA;

template <int N>
class ZEMSigmoidD3D : public PointwiseD3D<ZEMSigmoid, N, &kSigmoidShaderMapRGBA> {};

}  // namespace zem
