#pragma once

#include "zem/core/zembuff_proxy.h"

namespace zem {

// acc[i] += src[i * step] * weight. Convolution, deconvolution, correlation, matrix product and
// average pooling add up their sums row by row through this: for one output element the order of
// the additions is that of the calls, and neighbours go side by side. The product is rounded before
// it is added; nothing is fused.
ZEM_ALWAYS_INLINE void AccumulateRow(float* __restrict acc, const float* __restrict src,
                                     float weight, int step, int width) {
  if (step == 1) {
    for (int i = 0; i < width; ++i) acc[i] += src[i] * weight;
  } else {
    for (int i = 0; i < width; ++i) acc[i] += src[static_cast<int64_t>(i) * step] * weight;
  }
}

}  // namespace zem
