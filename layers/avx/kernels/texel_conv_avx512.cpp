/*
 * Instantiates the texel convolutions for 16 lanes, in a region that allows F16C beside AVX-512F.
 */
#include "layers/avx/kernels/texel_conv.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma,f16c,avx512f")

#include "layers/avx/kernels/texel_conv.inl"
#include "layers/avx/kernels/vector16.h"

namespace zem {

constinit const TexelConvKernels TexelConvKernels::kAvx512 = kTexelConvKernels<Vector16>;

}  // namespace zem
