/*
 * Instantiates the texel convolutions twice for 8 lanes: products are rounded before they are
 * added, or fused with the addition.
 */
#include "layers/avx/kernels/texel_conv.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma,f16c")

#include "layers/avx/kernels/texel_conv.inl"

namespace zem {

constinit const TexelConvKernels TexelConvKernels::kAvx = kTexelConvKernels<Vector8<false>>;
constinit const TexelConvKernels TexelConvKernels::kFma = kTexelConvKernels<Vector8<true>>;

}  // namespace zem
