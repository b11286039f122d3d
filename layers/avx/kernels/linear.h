#pragma once

#include "zem/core/zembuff_proxy.h"

namespace zem {

// Fully connected layers.
struct LinearKernels {
  // Up to 7 floats behind the weights are read. `bias` may be null.
  void (*floats)(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const float* weights,
                 const float* bias);
  // The same with int8 weights, whose sums are multiplied by a factor for each output.
  void (*int8_weights)(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const int8_t* codes,
                       const float* factors, const float* bias);

  static const LinearKernels kAvx, kFma;
};

}  // namespace zem
