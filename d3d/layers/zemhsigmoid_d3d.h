/*
 * Joins the hard sigmoid layer to its shader table; PointwiseD3D supplies the pass.
 */
#pragma once

#include "d3d/layers/pointwise_d3d.h"
#include "zem/layers/cpu/zemhsigmoid.h"

namespace zem {

extern const ShaderTable hsigmoid_rgba_shader_map;

template <int N>
class ZEMHSigmoidD3D : public PointwiseD3D<ZEMHSigmoid, N, &hsigmoid_rgba_shader_map> {};

}  // namespace zem
