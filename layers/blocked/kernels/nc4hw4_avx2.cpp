#include <cstring>
#include <utility>

#include "layers/avx/kernels/intrinsics.h"
#include "layers/blocked/kernels/blocked_kernels.h"
#include "layers/blocked/kernels/rows.h"

#pragma GCC target("avx2,fma")

#include "layers/blocked/kernels/blocked_kernels.inl"
#include "layers/blocked/kernels/vector4.h"

namespace zem {

template <>
const BlockedKernels<4>& BlockedKernels<4>::Get() {
  return kBlockedKernels<Vector4<false>>;
}

}  // namespace zem
