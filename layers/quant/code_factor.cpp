#include "layers/quant/code_factor.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "zem/layers/quant/rounding.h"

namespace zem {

// Codes never fall where sums grow, so it is enough that each of them begins at the same sum.
float FindCodeFactor(float scale, float out_scale, int64_t largest) {
  constexpr double kExactInFloats = 0x1p24, kMostProduct = 0x1p22;  // see NearestProduct
  const double sums_to_a_code = double{scale} / out_scale;
  if (!(sums_to_a_code > 0 && 128 * sums_to_a_code < kExactInFloats)) return 0;
  if (!(std::max<int64_t>(largest, 1) < kMostProduct * sums_to_a_code)) return 0;
  // Rounding moves a code's first sum by few. Further off the division leaves the floats.
  constexpr int kMostOff = 16;
  double least = 0, most = std::numeric_limits<double>::infinity();
  for (int code = 1; code <= 128; ++code) {
    const auto reaches = [&](int sum) {
      return RoundWithin(sum * out_scale / scale, 0, kMostProduct) >= code;
    };
    const double half_below = code - 0.5;
    const int expected = static_cast<int>(std::ceil(half_below * sums_to_a_code));
    int first = expected;
    while (reaches(first - 1)) {
      if (expected - --first > kMostOff) return 0;
    }
    while (!reaches(first)) {
      if (++first - expected > kMostOff) return 0;
    }
    least = std::max(least, half_below / first);
    most = std::min(most, half_below / (first - 1));
  }
  const auto factor = static_cast<float>((least + most) / 2);
  return least < factor && factor < most ? factor : 0;
}

}  // namespace zem
