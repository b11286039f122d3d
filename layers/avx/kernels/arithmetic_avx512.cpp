#include "layers/avx/kernels/arithmetic.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma,avx512f")

#include "layers/avx/kernels/arithmetic.inl"
#include "layers/avx/kernels/vector16.h"

namespace zem {

constinit const ArithmeticKernels ArithmeticKernels::kAvx512 = Arithmetic<Vector16>::kKernels;

}  // namespace zem
