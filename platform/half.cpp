/*
 * Converts between floats and half precision, singly and in rows. The row functions let the
 * processor's instructions do as many values as fit in eights and a last four, then finish the
 * rest with the scalar functions. CutToHalfPrecision stays in floats and only removes the digits
 * that a half can't hold.
 */
#include "platform/half.h"

#include <immintrin.h>

#include <bit>
#include <cmath>

namespace zem {
namespace {

constexpr uint32_t kSign = 0x80000000;
constexpr float kLeastNormal = 0x1p-14f;

// Both answer how many they have done.
[[gnu::target("avx,f16c")]] int64_t RoundFours(const float* values, uint16_t* halves,
                                               int64_t count) {
  int64_t i = 0;
  for (; i + 8 <= count; i += 8) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(halves + i),
                     _mm256_cvtps_ph(_mm256_loadu_ps(values + i), _MM_FROUND_TO_NEAREST_INT));
  }
  // Up to 3 values are left to the caller's loop: of 15, this does 8 and 4 and returns 12.
  if (i + 4 > count) return i;
  _mm_storeu_si64(halves + i, _mm_cvtps_ph(_mm_loadu_ps(values + i), _MM_FROUND_TO_NEAREST_INT));
  return i + 4;
}

[[gnu::target("avx,f16c")]] int64_t WidenFours(const uint16_t* halves, float* values,
                                               int64_t count) {
  int64_t i = 0;
  for (; i + 8 <= count; i += 8) {
    const __m128i eight = _mm_loadu_si128(reinterpret_cast<const __m128i*>(halves + i));
    _mm256_storeu_ps(values + i, _mm256_cvtph_ps(eight));
  }
  if (i + 4 > count) return i;
  _mm_storeu_ps(values + i, _mm_cvtph_ps(_mm_loadu_si64(halves + i)));
  return i + 4;
}

}  // namespace

// The cached description of the processor lies in a later room.
bool HasF16c() {
  // Both are needed, as the row functions also use 256-bit loads and stores. They may only be
  // called when this is true.
  static const bool has = __builtin_cpu_supports("avx") && __builtin_cpu_supports("f16c");
  return has;
}

uint16_t zd3d::FloatToHalf(float value) {
  const uint32_t sign = (std::bit_cast<uint32_t>(value) & kSign) >> 16;
  const float size = std::abs(value);
  const uint32_t bits = std::bit_cast<uint32_t>(size);
  if (std::isnan(size)) return sign | 0x7E00 | (bits >> 13 & 0x1FF);
  if (size >= 65520) return sign | 0x7C00;
  // Beside 0.5 a float's last digit is that of the small halves, so the addition rounds.
  if (size < kLeastNormal) return sign | (std::bit_cast<uint32_t>(size + 0.5f) & 0x7FF);
  // Subtracting 112 turns the float's exponent bias of 127 into the half's 15: 1.0 becomes 0x3C00.
  // Of the 13 digits dropped, more than half carries upwards; exactly half does so only if the
  // last kept digit is 1, which gives ties to even. A carry out of the mantissa correctly raises
  // the exponent.
  return sign | (bits - (112u << 23) + 0xFFF + (bits >> 13 & 1)) >> 13;
}

float HalfToFloat(uint16_t half) {
  const uint32_t sign = (half & 0x8000u) << 16;
  const uint32_t exponent = half >> 10 & 0x1F;
  const uint32_t mantissa = half & 0x3FF;
  if (exponent == 0) {
    // Small halves count steps of 2^-24, which a float holds exactly. The sign is added as a bit,
    // so -0 survives.
    return std::bit_cast<float>(sign | std::bit_cast<uint32_t>(mantissa * 0x1p-24f));
  }
  const uint32_t float_exponent = exponent == 31 ? 255 : exponent + 112;
  return std::bit_cast<float>(sign | float_exponent << 23 | mantissa << 13);
}

void RoundToHalves(const float* values, uint16_t* halves, int64_t count) {
  for (int64_t i = HasF16c() ? RoundFours(values, halves, count) : 0; i < count; ++i) {
    halves[i] = zd3d::FloatToHalf(values[i]);
  }
}

void WidenHalves(const uint16_t* halves, float* values, int64_t count) {
  for (int64_t i = HasF16c() ? WidenFours(halves, values, count) : 0; i < count; ++i) {
    values[i] = HalfToFloat(halves[i]);
  }
}

void CutToHalfPrecision(const float* values, float* cut, int64_t count) {
#pragma GCC ivdep
  for (int64_t i = 0; i < count; ++i) {
    const uint32_t bits = std::bit_cast<uint32_t>(values[i]);
    const float size = std::abs(values[i]);
    const bool small = size < kLeastNormal;
    // Cuts small values to whole steps of 2^-24: 2.7 steps become 2. Others are replaced by 0
    // here, because the cast could not hold them and the result isn't used.
    const float in_steps = static_cast<int32_t>((small ? size : 0) * 0x1p24f) * 0x1p-24f;
    // Normal values lose their low 13 bits, so 65535 becomes 65504, while 65536 stays and later
    // rounds to infinity.
    cut[i] = std::bit_cast<float>(small ? (bits & kSign) | std::bit_cast<uint32_t>(in_steps)
                                        : bits & ~0x1FFFu);
  }
}

}  // namespace zem
