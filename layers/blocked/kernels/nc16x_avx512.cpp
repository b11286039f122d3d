#include <cstring>
#include <utility>

#include "layers/avx/kernels/intrinsics.h"
#include "layers/blocked/kernels/blocked_kernels.h"
#include "layers/blocked/kernels/rows.h"

#pragma GCC target("avx2,fma,avx512f")

#include "layers/avx/kernels/vector16.h"
#include "layers/blocked/kernels/blocked_kernels.inl"

namespace zem {

template <>
const BlockedKernels<16>& BlockedKernels<16>::Get() {
  return kBlockedKernels<Vector16>;
}

}  // namespace zem
