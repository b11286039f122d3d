#include <cstring>
#include <utility>

#include "layers/avx/kernels/intrinsics.h"
#include "layers/blocked/kernels/blocked_kernels.h"
#include "layers/blocked/kernels/rows.h"

#pragma GCC target("avx2,fma")

#include "layers/blocked/kernels/blocked_kernels.inl"

namespace zem {

template <>
const BlockedKernels<8>& BlockedKernels<8>::Get() {
  return kBlockedKernels<Vector8<true>>;
}

// Kernels for two blocks come first, as the family's At reads row 2 - b.
constinit const std::array<std::array<ProductKernel, 6>, 2> kNC8xConvKernels =
    MakeTable<Vector8<true>, ConvNC8xTileFMA>();
constinit const std::array<std::array<ProductKernel, 6>, 2> kNC8xPointwiseKernels =
    MakeTable<Vector8<true>, PointwiseNC8xFMA>();
// Entries 0 and 1 are the border kernels. Row kernels follow, 7 for each number of blocks: 2
// blocks and 7 pixels are at 2 + 7 + 6 = 15.
constinit const std::array<DepthwiseKernel, 16> kNC8xDepthwiseKernels =
    MakeTable<Vector8<true>, DepthwiseBorderNC8xFMA, DepthwiseRowNC8xFMA>();

}  // namespace zem
