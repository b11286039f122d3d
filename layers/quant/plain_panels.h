#pragma once

#include <emmintrin.h>

#include "layers/quant/int8_panels.h"
#include "zem/layers/quant/recurrent_factors.h"

namespace zem {

struct Sse2Codes {
  static constexpr int kLanes = 4;
  typedef float Lanes [[gnu::vector_size(16)]];

  // Each code fills a word; the shift leaves it with its sign.
  ZEM_ALWAYS_INLINE static void Widen(const int8_t* codes, Lanes* floats) {
    const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(codes));
    const __m128i twice = _mm_unpacklo_epi8(bytes, bytes);
    floats[0] = _mm_cvtepi32_ps(_mm_srai_epi32(_mm_unpacklo_epi16(twice, twice), 24));
    floats[1] = _mm_cvtepi32_ps(_mm_srai_epi32(_mm_unpackhi_epi16(twice, twice), 24));
  }
};

using PlainInt8Panels = Int8Panels<Sse2Codes>;

// A factor for every row of the gates' matrices: factor_of(unit), and 0 for the padding.
template <typename FactorOf>
std::vector<float> UnitFactors(int gates, int units, FactorOf factor_of) {
  const int64_t row = PaddedUnits(units);
  std::vector<float> factors(gates * row);
  for (int gate = 0; gate < gates; ++gate) {
    for (int unit = 0; unit < units; ++unit) factors[gate * row + unit] = factor_of(unit);
  }
  return factors;
}

// For tables with two scales for each unit: that of its input weights and that of its recurrent
// ones.
inline RecurrentFactors PairedFactors(int gates, int units, const std::vector<float>& scales) {
  return {UnitFactors(gates, units, [&](size_t unit) { return scales[2 * unit]; }),
          UnitFactors(gates, units, [&](size_t unit) { return scales[2 * unit + 1]; })};
}

}  // namespace zem
