/*
 * Builds the C4 kernels twice from the same templates, with Vector8 unfused and fused; a vector of
 * eight floats holds two pixels. Both sets are constants, and Get picks one by the processor.
 */
#include <cstring>
#include <utility>

#include "layers/avx/kernels/intrinsics.h"
#include "layers/blocked/kernels/blocked_kernels.h"
#include "layers/blocked/kernels/nc4hw4_table.h"
#include "layers/blocked/kernels/pixel_pairs.h"
#include "layers/blocked/kernels/rows.h"
#include "zem/config/zemdevinfo.h"

#pragma GCC target("avx2,fma")

#include "layers/blocked/kernels/nc4hw4_table.inl"
#include "layers/blocked/kernels/pixel_pairs.inl"

namespace zem {

template <>
const BlockedKernels<4>& BlockedKernels<4>::Get() {
  static constexpr BlockedKernels kAvx = WithPixelPairs<Vector8<false>>();
  static constexpr BlockedKernels kFma = WithPixelPairs<Vector8<true>>();
  // Asked on every call, with nothing cached here.
  return ZEMDevInfo::IsSupportFMAInner() ? kFma : kAvx;
}

constinit const NC4HW4KernelTable NC4HW4KernelTable::kAvx = kC4Table<Vector8<false>>;
// This table takes both vector types, while the pixel pairs below take the fused one alone.
constinit const NC4HW4KernelTable NC4HW4KernelTable::kFma = kC4Table<Vector8<false>, Vector8<true>>;

constinit const PixelPairKernels PixelPairKernels::kAvx = kPixelPairKernels<Vector8<false>>;
constinit const PixelPairKernels PixelPairKernels::kFma = kPixelPairKernels<Vector8<true>>;

}  // namespace zem
