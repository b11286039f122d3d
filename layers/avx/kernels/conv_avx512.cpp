/*
 * Compiles the shared convolution templates for AVX-512 with vectors of 16 floats, as kAvx512.
 */
#include "layers/avx/kernels/conv.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma,avx512f")

#include "layers/avx/kernels/conv.inl"
#include "layers/avx/kernels/vector16.h"

namespace zem {

constinit const ConvKernels ConvKernels::kAvx512 = kConvKernels<Vector16>;

}  // namespace zem
