#pragma once

#include <cstdint>

#include "zem/core/zembuff_proxy.h"

// Single values of quantised layers. Kernels for instruction sets include this header.
namespace zem {

// To the nearest whole number between the bounds, halves away from zero; NaN gives `least`. Unlike
// roundf, loops of this are computed several elements at a time. The addend is the float below one
// half: with 0.5 itself, the sum would be rounded up for the float below one half.
ZEM_ALWAYS_INLINE int32_t RoundWithin(float x, float least, float most) {
  x = x > least ? x : least;
  x = x < most ? x : most;
  return static_cast<int32_t>(x + __builtin_copysignf(0.49999997f, x));
}

ZEM_ALWAYS_INLINE int8_t SaturateRoundToInt8(float x) {
  return static_cast<int8_t>(RoundWithin(x, -128, 127));
}

ZEM_ALWAYS_INLINE uint8_t SaturateRoundToUInt8(float x) {
  return static_cast<uint8_t>(RoundWithin(x, 0, 255));
}

ZEM_ALWAYS_INLINE int32_t SaturateRoundToInt32(float x) {
  return x >= 0x1p31f ? INT32_MAX : RoundWithin(x, -0x1p31f, 0x1p31f);
}

// int8 codes beyond these become them.
struct CodeLimits {
  int8_t least = -128;
  int8_t most = 127;
};

// The multiplier that gives the largest magnitude the code 127.
ZEM_ALWAYS_INLINE void CalcInt8ScaleFromMinMax(float min, float max, float& scale) {
  const float low = __builtin_fabsf(min);
  const float high = __builtin_fabsf(max);
  const float range = low > high ? low : high;
  scale = range < 0.0001 ? 1.27e6f : 127.0f / range;
}

ZEM_ALWAYS_INLINE float ValueOfUint8(int code, int zero_point, float step) {
  return (code - zero_point) * step;
}

// Added to the step of a host's interleaved floats, and of these only.
constexpr float kUint8StepEpsilon = 1e-5f;

}  // namespace zem
