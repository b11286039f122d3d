#pragma once

#include "zem/core/zembuff_proxy.h"

// The conversions of zemquantize.h with AVX2, for callers that have asked UseAvx2(). int8 views
// that aren't planar answer 3.
namespace zem {

// A row's int8 codes are made in vectors up to here, where ties go to the even code, and the rest
// one by one, where they go away from zero. Whoever makes the same codes in another way must turn
// at the same place. uint8 codes of a single channel turn at a multiple of 8.
ZEM_ALWAYS_INLINE constexpr int64_t QuantisedInVectors(int64_t width) { return width / 16 * 16; }
// Up to here codes become floats by the scale's reciprocal, the rest by division.
ZEM_ALWAYS_INLINE constexpr int64_t DequantisedInVectors(int64_t width) { return width / 8 * 8; }

ZEMErrorCode_ QuantizeInt8AVX2(const ZEMBuffFp32Proxy& src, const ZEMBuffInt8Proxy& dst,
                               float scale);
ZEMErrorCode_ DequantizeInt8AVX2(const ZEMBuffInt8Proxy& src, const ZEMBuffFp32Proxy& dst,
                                 float scale);
ZEMErrorCode_ StaticQuantizeToUInt8AVX2(const ZEMBuffNhwcFp32Proxy& src,
                                        const ZEMBuffNhwc4UInt8Proxy& dst, uint8_t zero_point,
                                        float scale);
// The same codes as without AVX2.
void StaticQuantizePlanesToUInt8AVX2(const ZEMBuffFp32Proxy& src, const ZEMBuffNhwc4UInt8Proxy& dst,
                                     uint8_t zero_point, float scale);
ZEMErrorCode_ StatisticsRangeOfArrayAVX2(const float* data, int count, float& scale);
ZEMErrorCode_ StatisticsRangeOfBuffAVX2(const ZEMBuffFp32Proxy& values, float& scale);
void QuantizeInt8ArrayAVX2(const float* x, int8_t* out, float scale, int count);
void QuantizeInt8PerElementAVX2(const float* a, int8_t* out, const float* b, int count);

}  // namespace zem
