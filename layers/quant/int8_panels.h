#pragma once

#include "layers/cpu/recurrent.h"

// Matrices of int8 codes for recurrent.h, and as safe to include.
namespace zem {

// For floats: each unit's sum is multiplied by its factor afterwards. `Codes` has the vectors:
//
//   Lanes, kLanes                 a vector of floats
//   Widen(codes, Lanes* floats)   kPanel codes
template <class Codes>
struct Int8Panels {
  const int8_t* codes;
  const float* factors;  // one for each row of the matrices
  int columns;

  // As that of FloatPanels.
  ZEM_ALWAYS_INLINE void Sum(int first, int count, const float* x, const float* start,
                             float* sums) const {
    constexpr int kAtOnce = 8 * Codes::kLanes / kPanel;
    int unit = 0;
    for (; unit + kAtOnce * kPanel <= count; unit += kAtOnce * kPanel) {
      SumPanels<kAtOnce>(first + unit, x, start + unit, sums + unit);
    }
    for (; unit < count; unit += kPanel) SumPanels<1>(first + unit, x, start + unit, sums + unit);
  }

 private:
  template <int kPanels>
  ZEM_ALWAYS_INLINE void SumPanels(int first, const float* x, const float* start,
                                   float* sums) const {
    using Lanes = typename Codes::Lanes;
    constexpr int kParts = kPanel / Codes::kLanes;
    const int64_t panel_size = int64_t{columns} * kPanel;
    const int8_t* panels = codes + first / kPanel * panel_size;
    Lanes sum[kPanels * kParts] = {};
    for (int64_t column = 0; column < columns; ++column) {
#pragma GCC unroll 16
      for (int panel = 0; panel < kPanels; ++panel) {
        Lanes weights[kParts];
        Codes::Widen(panels + panel * panel_size + column * kPanel, weights);
#pragma GCC unroll 2
        for (int i = 0; i < kParts; ++i) sum[panel * kParts + i] += weights[i] * x[column];
      }
    }
#pragma GCC unroll 16
    for (int i = 0; i < kPanels * kParts; ++i) {
      Lanes factor;
      Lanes result;
      __builtin_memcpy(&factor, factors + first + i * Codes::kLanes, sizeof(Lanes));
      __builtin_memcpy(&result, start + i * Codes::kLanes, sizeof(Lanes));
      result += sum[i] * factor;
      __builtin_memcpy(sums + i * Codes::kLanes, &result, sizeof(Lanes));
    }
  }
};

}  // namespace zem
