/*
 * Checks the array converters between half and single precision against values worked out another
 * way. The first test widens all 65536 half patterns and narrows them back, which must lose
 * nothing. The second narrows floats and expects them to be cut towards zero; its reference is a
 * search in the widened halves, so it relies on what the first test establishes.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

#include "core/data_converters.h"

namespace zem {
namespace {

TEST(HalfPrecision, EveryHalfIsExact) {
  std::vector<uint16_t> halves(65536);
  for (int i = 0; i < 65536; ++i) halves[i] = static_cast<uint16_t>(i);
  std::vector<float> floats(65536);
  HalfToFloatArray(halves.data(), floats.data(), 65536);
  for (int i = 0; i < 65536; ++i) {
    const int exponent = i >> 10 & 31;
    const int mantissa = i & 1023;
    uint32_t bits;
    if (exponent == 31) {
      // Infinities and NaNs keep their payload, 13 bits further up: 0x7E00 has mantissa 512 and
      // becomes 0x7FC00000.
      bits = 0x7F800000u | mantissa << 13;
    } else {
      // Normal halves have an implied 1024: 0x3C00 has exponent 15, so 1024 * 2^-10 = 1. Exponent
      // 0 has no implied bit and counts in steps of 2^-24.
      const double value =
          exponent ? std::ldexp(1024 + mantissa, exponent - 25) : std::ldexp(mantissa, -24);
      bits = std::bit_cast<uint32_t>(static_cast<float>(value));
    }
    if (i & 0x8000) bits |= 0x80000000u;
    // Bits are compared because NaN is unequal to itself and -0 equals 0.
    ASSERT_EQ(bits, std::bit_cast<uint32_t>(floats[i])) << std::hex << i;
  }
  std::vector<uint16_t> back(65536);
  FloatToHalfArray(floats.data(), back.data(), 65536);
  EXPECT_EQ(halves, back);
}

// The largest half that isn't beyond a magnitude, found by search.
uint16_t CutToHalf(const std::vector<float>& halves, float magnitude) {
  // Values from 65504 up to just below 65536 still become the largest finite half, 0x7BFF.
  if (magnitude >= 65536.0f) return 0x7C00;
  // Non-negative halves ascend with their patterns, so an index is the pattern itself. For 1.0 the
  // search stops at 0x3C01, and one less is 0x3C00.
  const auto next = std::upper_bound(halves.begin(), halves.end(), magnitude);
  return static_cast<uint16_t>(next - halves.begin() - 1);
}

TEST(HalfPrecision, FloatsAreCut) {
  std::vector<uint16_t> finite(0x7C00);
  for (int i = 0; i < 0x7C00; ++i) finite[i] = static_cast<uint16_t>(i);
  std::vector<float> halves(finite.size());
  HalfToFloatArray(finite.data(), halves.data(), static_cast<int>(finite.size()));

  for (uint32_t exponent = 0; exponent < 255; ++exponent) {
    // These mantissas surround the 13 bits that are dropped: 0x1FFF must vanish without rounding
    // up, while 0x2000 is the lowest bit that a normal half keeps.
    for (uint32_t mantissa :
         {0u, 1u, 0x1FFFu, 0x2000u, 0x3FFFFFu, 0x400000u, 0x7FE000u, 0x7FFFFFu}) {
      const float value = std::bit_cast<float>(exponent << 23 | mantissa);
      const float pair[2] = {value, -value};
      // The third element shows whether the converter writes beyond its count.
      uint16_t result[3] = {0, 0, 0xABCD};
      FloatToHalfArray(pair, result, 2);
      const uint16_t expected = CutToHalf(halves, value);
      ASSERT_EQ(expected, result[0]) << value;
      // The sign survives even where the magnitude is cut to zero.
      ASSERT_EQ(expected | 0x8000, result[1]) << value;
      ASSERT_EQ(0xABCD, result[2]);
    }
  }
  const float special[] = {INFINITY, -INFINITY, std::bit_cast<float>(0x7FC00000u),
                           std::bit_cast<float>(0x7F800001u)};
  uint16_t result[4];
  FloatToHalfArray(special, result, 4);
  EXPECT_EQ(0x7C00, result[0]);
  EXPECT_EQ(0xFC00, result[1]);
  EXPECT_EQ(0x7E00, result[2]);
  EXPECT_EQ(0x7C00, result[3]) << "a payload of low bits only is lost";
}

}  // namespace
}  // namespace zem
