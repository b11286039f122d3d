#pragma once

#include <cstdint>

// Powers for pictures of bytes, good to five digits. Unlike the C library's they leave a loop fit
// for several elements at a time, with any instruction set.
namespace zem {

// For x between -125 and 127. A rough one has four digits, which will do for weights.
template <bool kRough = false>
[[gnu::always_inline]] inline float Exp2(float x) {
  constexpr float kRounder = 0x1.8p23f;  // the sum has the nearest whole number in its last bits
  const float rounded = x + kRounder;
  const float f = x - (rounded - kRounder);
  const float power =
      kRough ? ((0.05500893f * f + 0.24221097f) * f + 0.69328293f) * f + 1
             : (((0.009666368f * f + 0.055921976f) * f + 0.24022349f) * f + 0.69312103f) * f + 1;
  return __builtin_bit_cast(
      float, __builtin_bit_cast(uint32_t, power) + (__builtin_bit_cast(uint32_t, rounded) << 23));
}

// For normal numbers above 0.
[[gnu::always_inline]] inline float Log2(float x) {
  constexpr int32_t kRootOfHalf = 0x3f3504f3;
  const int32_t bits = __builtin_bit_cast(int32_t, x);
  const int32_t exponent = (bits - kRootOfHalf) >> 23;
  const float rest = __builtin_bit_cast(float, bits - (exponent << 23));
  const float t = (rest - 1) / (rest + 1);
  const float z = t * t;
  return ((0.59897865f * z + 0.96147063f) * z + 2.8853913f) * t + exponent;
}

}  // namespace zem
