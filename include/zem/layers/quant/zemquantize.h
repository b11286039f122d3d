#pragma once

#include <memory>

#include "zem/core/zembuff_fp32.h"
#include "zem/core/zembuff_int8.h"
#include "zem/core/zemtensor.h"
#include "zem/layers/quant/rounding.h"

// Between floats and 8-bit codes. There are two conventions:
//
//   int8   code = x * scale                 the scale is a multiplier
//   uint8  code = x / scale + zero point    the scale is a step
//
// Both sides must have the same dimensions. With AVX2 most ties go to the even code instead of away
// from zero, and dequantised values may differ in the last bit.
namespace zem {

ZEM_API ZEMErrorCode_ Quantize(ZEMBuffFp32* src, ZEMBuffInt8* dst, float scale);
ZEM_API ZEMErrorCode_ Dequantize(ZEMBuffInt8* src, ZEMBuffFp32* dst, float scale);
ZEM_API ZEMErrorCode_ Quantize(const ZEMBuffFp32Proxy& src, const ZEMBuffInt8Proxy& dst,
                               float scale);
ZEM_API ZEMErrorCode_ Dequantize(const ZEMBuffInt8Proxy& src, const ZEMBuffFp32Proxy& dst,
                                 float scale);

// The int8 scale that fits the values. A tensor without a buffer of floats answers 6.
ZEM_API ZEMErrorCode_ StatisticsRange(std::shared_ptr<ZEMTensor>& tensor, float& scale);
ZEM_API ZEMErrorCode_ StatisticsRange(const ZEMBuffFp32Proxy& values, float& scale);
ZEM_API ZEMErrorCode_ StatisticsRange(const float* data, int count, float& scale);

// Spare channels become 0.
ZEM_API ZEMErrorCode_ StaticQuantizeToUInt8(ZEMBuffNhwcFp32* src, ZEMBuffNhwc4UInt8* dst,
                                            uint8_t zero_point, float scale);
ZEM_API ZEMErrorCode_ StaticQuantizeToUInt8(const ZEMBuffNhwcFp32Proxy& src,
                                            const ZEMBuffNhwc4UInt8Proxy& dst, uint8_t zero_point,
                                            float scale);
ZEM_API ZEMErrorCode_ StaticQuantize_NCHW_FP32_To_NHWC4_UInt8(ZEMBuffFp32* src,
                                                              ZEMBuffNhwc4UInt8* dst,
                                                              uint8_t zero_point, float scale);
ZEM_API ZEMErrorCode_ StaticQuantize_NCHW_FP32_To_NHWC4_UInt8(const ZEMBuffFp32Proxy& src,
                                                              const ZEMBuffNhwc4UInt8Proxy& dst,
                                                              uint8_t zero_point, float scale);

}  // namespace zem
