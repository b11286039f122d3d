/*
 * Joins ZEMHSwish to its shader table and leaves the pass to PointwiseD3D.
 */
#pragma once

#include "d3d/layers/pointwise_d3d.h"
#include "zem/layers/cpu/zemhswish.h"

namespace zem {

extern const ShaderTable hswish_rgba_shader_map;

template <int N>
class ZEMHSwishD3D : public PointwiseD3D<ZEMHSwish, N, &hswish_rgba_shader_map> {};

}  // namespace zem
