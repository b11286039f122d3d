#pragma once

#include <cstddef>

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {

// What makes the real or the imaginary part of a result, for each complex channel.
struct ComplexPart {
  const float* from_real;
  const float* from_imag;
  const float* addend;
};

// Elements that are made of several others, or put in several places. All of it waits for memory,
// so nothing is fused and every vector type gives the same bits.
struct ArithmeticKernels {
  using View = const ZEMBuffFp32Proxy&;

  // Of two or more inputs. Where there are two, sizes of 1 are repeated. `factors` may be null.
  void (*sum)(const ZEMBuffFp32Proxy* in, size_t count, View out, Band rows, const float* factors);
  void (*product)(const ZEMBuffFp32Proxy* in, size_t count, View out, Band rows);
  void (*max)(const ZEMBuffFp32Proxy* in, size_t count, View out, Band rows);
  // A factor and an addend for every element, without padding. `in` and `out` may be the same.
  void (*fma)(View in, View out, Band rows, const float* factors, const float* addends);
  // The first half of the channels holds the real parts.
  void (*complex_map)(View in, View out, Band rows, ComplexPart real, ComplexPart imag);
  // `alpha` goes from 0 to 255. The inputs may be larger than the output.
  void (*blend)(View front, View back, View alpha, View out, Band rows);
  // Every element twice, and every row `repeats` times.
  void (*double_width)(View in, View out, int repeats);

  static const ArithmeticKernels kAvx, kFma, kAvx512;
};

}  // namespace zem
