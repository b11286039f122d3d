#pragma once

#include <cstdint>

// Half precision, as the device stores it.
namespace zem {

namespace zd3d {

// To the nearest, ties to even: from 65520 on that is infinity. A NaN becomes a quiet one.
uint16_t FloatToHalf(float value);

}  // namespace zd3d

float HalfToFloat(uint16_t half);

// Whether the processor has a conversion of its own.
bool HasF16c();

// The same for rows, with the processor's own conversion where it has one, which makes
// every NaN a quiet one.
void RoundToHalves(const float* values, uint16_t* halves, int64_t count);
void WidenHalves(const uint16_t* halves, float* values, int64_t count);

// Drops the digits that a half hasn't, so that rounding then changes nothing. The processor's own
// cutting won't do: it never gives infinity. The rows may be the same.
void CutToHalfPrecision(const float* values, float* cut, int64_t count);

}  // namespace zem
