#pragma once

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {

// The softmax over the channels of every position in some rows. `in` and `out` may be the same.
struct SoftmaxKernels {
  using View = const ZEMBuffFp32Proxy&;

  // Exponentials in double precision, rounded once.
  void (*exact)(View in, View out, Band rows);
  // In single precision: 0 for what lies more than 87.68 below the largest channel.
  void (*approximate)(View in, View out, Band rows);

  static const SoftmaxKernels kAvx, kFma, kAvx512;
};

// The approximate one for memory that isn't ours: rows follow each other without padding, and
// nothing behind a plane is read or written. The caller has asked UseAvx2().
void SoftmaxChannelsAVX2(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out);

}  // namespace zem
