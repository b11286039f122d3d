/*
 * Converts floats to int8 or uint8 codes and int8 codes back, and finds the int8 scale that suits
 * a range of values. The overloads for buffers and tensors only make views; those for views choose
 * between an AVX2 kernel and a plain loop. An int8 code is the value times the scale, whereas a
 * uint8 code is the value divided by the scale plus a zero point, so the two kinds of scale cannot
 * be exchanged.
 */
#include "zem/layers/quant/zemquantize.h"

#include <algorithm>
#include <cfloat>
#include <cstring>

#include "layers/avx/kernels/quantize.h"
#include "layers/quant/codes.h"
#include "zem/config/instruction_sets.h"

namespace zem {

// At scale 20, 1.26 gives 25.2 and so code 25, while 10.0 gives 200 and is held at the end of the
// int8 range.
ZEMErrorCode_ Quantize(const ZEMBuffFp32Proxy& src, const ZEMBuffInt8Proxy& dst, float scale) {
  if (UseAvx2()) return QuantizeInt8AVX2(src, dst, scale);
  ForEachRowPair(src, dst, [scale, width = src.w](const float* in, int8_t* __restrict out) {
    for (int x = 0, end = width; x < end; ++x) out[x] = SaturateRoundToInt8(scale * in[x]);
  });
  return ZEM_OK;
}

// Undoes the scaling but not the rounding: code 25 at scale 20 comes back as 1.25, even if it was
// made from 1.26. The scale must not be 0.
ZEMErrorCode_ Dequantize(const ZEMBuffInt8Proxy& src, const ZEMBuffFp32Proxy& dst, float scale) {
  if (UseAvx2()) return DequantizeInt8AVX2(src, dst, scale);
  ForEachRowPair(src, dst, [scale, width = src.w](const int8_t* in, float* __restrict out) {
    for (int x = 0; x < width; ++x) out[x] = in[x] / scale;
  });
  return ZEM_OK;
}

ZEMErrorCode_ Quantize(ZEMBuffFp32* src, ZEMBuffInt8* dst, float scale) {
  return Quantize(Fp32View(*src), Int8View(*dst), scale);
}

ZEMErrorCode_ Dequantize(ZEMBuffInt8* src, ZEMBuffFp32* dst, float scale) {
  return Dequantize(Int8View(*src), Fp32View(*dst), scale);
}

ZEMErrorCode_ StatisticsRange(const ZEMBuffFp32Proxy& values, float& scale) {
  if (UseAvx2()) return StatisticsRangeOfBuffAVX2(values, scale);
  float min = FLT_MAX;
  float max = -FLT_MAX;
  // The values are passed twice because the helper walks two views side by side; the second row is
  // ignored. If there are no values, min stays above max.
  ForEachRowPair(values, values, [&](const float* row, const float*) {
    for (int x = 0; x < values.w; ++x) {
      min = std::min(min, row[x]);  // in this order a NaN changes nothing
      max = std::max(max, row[x]);
    }
  });
  CalcInt8ScaleFromMinMax(min, max, scale);
  return ZEM_OK;
}

ZEMErrorCode_ StatisticsRange(const float* data, int count, float& scale) {
  if (UseAvx2()) return StatisticsRangeOfArrayAVX2(data, count, scale);
  // The array is seen as a single row of count columns. The view wants a pointer to mutable
  // floats, hence the cast, but the values are only read.
  return StatisticsRange(ZEMBuffFp32Proxy{{1, 1, 1, count}, 8, 0, 0, 0, const_cast<float*>(data)},
                         scale);
}

// If the tensor has no float buffer to give, the scale stays as the caller left it.
ZEMErrorCode_ StatisticsRange(std::shared_ptr<ZEMTensor>& tensor, float& scale) {
  std::shared_ptr<ZEMBuff> buff;
  const ZEMErrorCode_ code = tensor->GetDataBuff(ZEM_FP32, buff);
  if (code == ZEM_OK) return StatisticsRange(Fp32View(*buff), scale);
  ZEM_LOG(kLogError, "StatisticsRange", "gen buff to read failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ StaticQuantizeToUInt8(ZEMBuffNhwcFp32* src, ZEMBuffNhwc4UInt8* dst,
                                    uint8_t zero_point, float scale) {
  return StaticQuantizeToUInt8(NhwcView(*src), Uint8View(*dst), zero_point, scale);
}

ZEMErrorCode_ StaticQuantizeToUInt8(const ZEMBuffNhwcFp32Proxy& in,
                                    const ZEMBuffNhwc4UInt8Proxy& out, uint8_t zero_point,
                                    float scale) {
  if (UseAvx2()) return StaticQuantizeToUInt8AVX2(in, out, zero_point, scale);
  const float step = scale + kUint8StepEpsilon;
  const int64_t pixels = int64_t{out.n} * out.h * out.w;
  // Pixels are counted through all rows and pictures, so neither side may have gaps between rows.
  // With 3 channels and a pixel stride of 4, pixel 2 starts at float 6 and at byte 8.
  for (int64_t i = 0; i < pixels; ++i) {
    const float* from = in.data + i * in.c;
    uint8_t* to = out.data + i * out.pixel_stride;
    for (int ch = 0; ch < in.c; ++ch) to[ch] = SaturateRoundToUInt8(from[ch] / step + zero_point);
    // Bytes behind the last channel get a fixed value, so that whole pixels can be processed
    // later.
    for (int ch = in.c; ch < out.pixel_stride; ++ch) to[ch] = 0;
  }
  return ZEM_OK;
}

ZEMErrorCode_ StaticQuantize_NCHW_FP32_To_NHWC4_UInt8(ZEMBuffFp32* src, ZEMBuffNhwc4UInt8* dst,
                                                      uint8_t zero_point, float scale) {
  return StaticQuantize_NCHW_FP32_To_NHWC4_UInt8(Fp32View(*src), Uint8View(*dst), zero_point,
                                                 scale);
}

ZEMErrorCode_ StaticQuantize_NCHW_FP32_To_NHWC4_UInt8(const ZEMBuffFp32Proxy& in,
                                                      const ZEMBuffNhwc4UInt8Proxy& out,
                                                      uint8_t zero_point, float scale) {
  if (UseAvx2()) {
    StaticQuantizePlanesToUInt8AVX2(in, out, zero_point, scale);
    return ZEM_OK;
  }
  // Four channels of a piece of a row are gathered in words: that is computed several pixels at a
  // time, single bytes far apart are not.
  constexpr int kPiece = 128;
  for (int b = 0; b < out.n; ++b) {
    for (int y = 0; y < out.h; ++y) {
      uint8_t* row = out.data + b * out.batch_stride + y * out.row_stride;
      // Each group fills four bytes, even if fewer channels are left: 6 channels make groups at 0
      // and 4, and the second ends in two zero bytes. The pixel stride must therefore have room
      // for the channels rounded up to a multiple of four.
      for (int first = 0; first < in.c; first += 4) {
        for (int64_t left = 0; left < out.w; left += kPiece) {
          // The last piece may be shorter: a width of 300 is done as 128, 128 and 44.
          const int count = static_cast<int>(std::min<int64_t>(kPiece, out.w - left));
          uint32_t words[kPiece] = {};
          for (int i = 0; i < std::min(4, in.c - first); ++i) {
            const float* from = in.row(b, first + i, y) + left;
            // In a loop of their own: together with the next, they are computed one by one.
            uint32_t codes[kPiece];
            for (int x = 0; x < count; ++x)
              codes[x] = RoundWithin(from[x] / scale + zero_point, 0, 255);
            // Channel i takes byte i of the word; codes 1, 2 and 3 make 0x00030201, which
            // little-endian memory holds in channel order. This needs codes within 0 to 255, or
            // they would spill into the next channel.
            for (int x = 0; x < count; ++x) words[x] |= codes[x] << 8 * i;
          }
          for (int x = 0; x < count; ++x) {
            std::memcpy(row + (left + x) * out.pixel_stride + first, &words[x], 4);
          }
        }
      }
    }
  }
  return ZEM_OK;
}

}  // namespace zem
