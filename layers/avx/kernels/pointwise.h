#pragma once

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {

// Formulas of single elements, for some rows of every plane. `in` and `out` may be the same.
struct PointwiseKernels {
  using View = const ZEMBuffFp32Proxy&;

  void (*elu)(View in, View out, Band rows, float alpha);

  static const PointwiseKernels kAvx, kFma, kAvx512;
};

}  // namespace zem
