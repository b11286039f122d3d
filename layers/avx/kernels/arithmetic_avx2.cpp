#include "layers/avx/kernels/arithmetic.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/arithmetic.inl"

namespace zem {

constinit const ArithmeticKernels ArithmeticKernels::kAvx = Arithmetic<Vector8<false>>::kKernels;
constinit const ArithmeticKernels ArithmeticKernels::kFma = Arithmetic<Vector8<true>>::kKernels;

}  // namespace zem
