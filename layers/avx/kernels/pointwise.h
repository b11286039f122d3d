#pragma once

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {

// Formulas of single elements, for some rows of every plane. `in` and `out` may be the same.
struct PointwiseKernels {
  using View = const ZEMBuffFp32Proxy&;

  void (*elu)(View in, View out, Band rows, float alpha);
  // These two make their lower bound of a NaN.
  void (*relu)(View in, View out, Band rows);
  void (*clip)(View in, View out, Band rows, float min, float max);
  void (*prelu)(View in, View out, Band rows, const float* slopes, bool per_channel);
  // One of each for every channel; `addends` may be null.
  void (*scale)(View in, View out, Band rows, const float* factors, const float* addends);
  using Function = void (*)(View in, View out, Band rows);
  Function sigmoid, tanh, cos, sin, atan, log, hard_sigmoid, hard_swish;

  static const PointwiseKernels kAvx, kFma, kAvx512;
};

}  // namespace zem
