#pragma once

#include <cstdint>

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {

// Eight output columns, each `part` of the way between two input columns. These count from `start`
// and never fall from lane to lane. The padded input row has 16 floats from `start` on, or 8 in
// all.
struct BilinearColumns {
  alignas(32) int32_t first[8];
  int32_t second[8];
  float part[8];
  int32_t start;
};

struct BilinearRow {
  int32_t first;
  int32_t second;
  float part;
};

struct SamplingKernels {
  using View = const ZEMBuffFp32Proxy&;

  // Some rows of every plane. The tables cover all of `out`; `scratch` holds two of its padded
  // rows.
  void (*bilinear)(View in, View out, Band rows, const BilinearColumns* columns,
                   const BilinearRow* places, float* scratch);
  // `out` has the picture's sizes, the grid at most those. A plane's offsets must fit 32 bits.
  void (*grid)(View image, View grid, View out, Band rows);

  static const SamplingKernels kAvx, kFma;
};

}  // namespace zem
