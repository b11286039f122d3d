#pragma once

#include <cstdint>

#include "zem/core/zembuff.h"

namespace zem {

// Float planes are what every other layout converts to and from.
bool CanConvert(ZEMDataType_ from, ZEMDataType_ to);
// The two buffers may share memory; the source's data is then lost.
ZEMErrorCode_ ConvertBuff(ZEMBuff& source, ZEMBuff& destination);

// Half precision. Mantissas are cut, not rounded, and only values from 65536 on become infinity.
void HalfToFloatArray(const uint16_t* source, float* destination, int count);
void FloatToHalfArray(const float* source, uint16_t* destination, int count);

}  // namespace zem
