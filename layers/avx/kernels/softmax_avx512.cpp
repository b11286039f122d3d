/*
 * Fills the 16-lane softmax table by instantiating the shared template in a region that allows
 * AVX-512F.
 */
#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/softmax.h"

#pragma GCC target("avx2,fma,avx512f")

#include "layers/avx/kernels/softmax.inl"
#include "layers/avx/kernels/vector16.h"

namespace zem {

constinit const SoftmaxKernels SoftmaxKernels::kAvx512 = Softmax<Vector16>::kKernels;

}  // namespace zem
