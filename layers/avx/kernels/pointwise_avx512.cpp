/*
 * Builds the formulas of pointwise.inl over Vector16, with AVX-512F enabled, and publishes their
 * table.
 */
#include <cmath>

#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/pointwise.h"

#pragma GCC target("avx2,fma,avx512f")

#include "layers/avx/kernels/pointwise.inl"
#include "layers/avx/kernels/vector16.h"

namespace zem {

constinit const PointwiseKernels PointwiseKernels::kAvx512 = Pointwise<Vector16>::kKernels;

}  // namespace zem
