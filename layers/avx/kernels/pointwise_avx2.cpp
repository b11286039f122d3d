/*
 * Builds the formulas of pointwise.inl over both variants of Vector8 and publishes them as two
 * tables.
 */
#include <cmath>

#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/pointwise.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/pointwise.inl"

namespace zem {

constinit const PointwiseKernels PointwiseKernels::kAvx = Pointwise<Vector8<false>>::kKernels;
constinit const PointwiseKernels PointwiseKernels::kFma = Pointwise<Vector8<true>>::kKernels;

}  // namespace zem
