/*
 * Defines the 8-lane convolution kernels from the shared templates, once without and once with
 * fused multiply-adds.
 */
#include "layers/avx/kernels/conv.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/conv.inl"

namespace zem {

constinit const ConvKernels ConvKernels::kAvx = kConvKernels<Vector8<false>>;
constinit const ConvKernels ConvKernels::kFma = kConvKernels<Vector8<true>>;

}  // namespace zem
