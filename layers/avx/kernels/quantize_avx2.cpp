/*
 * Turns rows of floats into int8 or uint8 codes, turns int8 codes back into floats, and finds the
 * range of values from which an int8 scale follows. The public functions walk the buffers, mostly
 * through ForEachRow, and leave the arithmetic to helpers that take eight floats to a register.
 * Vectors round by two rules: _mm256_cvtps_epi32 follows the current rounding mode, while ToUint8
 * adds just under a half and truncates, so exchanging one for the other changes codes at ties.
 * Nothing is kept between calls; a Range lives only as long as the call that fills it.
 */
#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/quantize.h"
#include "zem/layers/quant/rounding.h"

#pragma GCC target("avx2")

namespace zem {
namespace {

// Both int8 conversions turn this layout away before they touch a row, since RowOf goes by plane
// and row strides and the row helpers expect neighbouring columns in neighbouring bytes.
constexpr int kInterleavedLayout = 1;

// Only the upper bound needs a float: whatever is too low for an int32, and NaN, becomes the lowest
// one, and packing saturates.
ZEM_ALWAYS_INLINE __m256i ToWhole(__m256 x) {
  return _mm256_cvtps_epi32(_mm256_min_ps(_mm256_set1_ps(127), x));
}

// Packing works within each half of a register.
ZEM_ALWAYS_INLINE __m256i ToBytes(__m256i low, __m256i high) {
  // With a to d as the four groups of eight, the packs leave a0-3 b0-3 c0-3 d0-3 in the low half
  // and 4-7 of each in the high half. Taking the 32-bit parts 0, 4, 1, 5 and so on brings all 32
  // codes back into the order of the input.
  return _mm256_permutevar8x32_epi32(_mm256_packs_epi16(low, high),
                                     _mm256_setr_epi32(0, 4, 1, 5, 2, 6, 3, 7));
}

// out[i] = the code of x[i] * scale_at(i), where scales_at(i) gives eight of them.
template <typename Vector, typename Single>
ZEM_ALWAYS_INLINE void QuantizeRow(const float* x, int8_t* out, int64_t count, Vector scales_at,
                                   Single scale_at) {
  const auto words = [&](int64_t i) {
    return _mm256_packs_epi32(ToWhole(_mm256_loadu_ps(x + i) * scales_at(i)),
                              ToWhole(_mm256_loadu_ps(x + i + 8) * scales_at(i + 8)));
  };
  // A count of 55 gives an end of 48: one round of 32, one of 16, then seven single codes.
  const int64_t end = QuantisedInVectors(count);
  int64_t i = 0;
  for (; i + 32 <= end; i += 32) {
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + i), ToBytes(words(i), words(i + 16)));
  }
  // The rounds of 32 leave either nothing or exactly 16 before the end, so one step is enough.
  if (i < end) {
    const __m256i last = words(i);
    // ToBytes gets the same words twice, so its low half already holds all 16 codes in order.
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i),
                     _mm256_castsi256_si128(ToBytes(last, last)));
    i += 16;
  }
  for (; i < count; ++i) out[i] = SaturateRoundToInt8(scale_at(i) * x[i]);
}

// The vectors multiply by factor, the reciprocal that the caller works out once, and the tail
// divides by scale. The two can differ in the last bit, so moving the border between them changes
// results.
void DequantizeRow(const int8_t* in, float* out, int64_t count, float scale, float factor) {
  int64_t i = 0;
#pragma GCC unroll 4
  for (; i < DequantisedInVectors(count); i += 8) {
    const __m256i codes =
        _mm256_cvtepi8_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(in + i)));
    _mm256_storeu_ps(out + i, _mm256_cvtepi32_ps(codes) * factor);
  }
  for (; i < count; ++i) out[i] = in[i] / scale;
}

// The order of the operands makes a NaN change nothing. Four chains hide how long a comparison
// takes.
class Range {
 public:
  // The range starts upside down, so that any finite value replaces both bounds of its lane.
  // Without any values, or with nothing but NaN, Scale hands these starting bounds to
  // CalcInt8ScaleFromMinMax as they are.
  ZEM_ALWAYS_INLINE Range() {
#pragma GCC unroll 4
    for (int k = 0; k < kChains; ++k) {
      min_[k] = _mm256_set1_ps(FLT_MAX);
      max_[k] = _mm256_set1_ps(-FLT_MAX);
    }
  }

  ZEM_ALWAYS_INLINE void Take(const float* row, int64_t count) {
    int64_t i = 0;
    for (; i + 8 * kChains <= count; i += 8 * kChains) {
#pragma GCC unroll 4
      for (int k = 0; k < kChains; ++k) Take(k, _mm256_loadu_ps(row + i + 8 * k));
    }
    for (; i + 8 <= count; i += 8) Take(0, _mm256_loadu_ps(row + i));
    // Filling all lanes with one value avoids a load past the row, and a repeated value can't
    // change a minimum or maximum. Which chain takes it doesn't matter, as Scale merges them all.
    for (; i < count; ++i) Take(1, _mm256_set1_ps(row[i]));
  }

  ZEM_ALWAYS_INLINE float Scale() const {
    // The chains are merged by written-out indices, so a change of kChains has to be made here
    // too.
    const __m256 mins =
        _mm256_min_ps(_mm256_min_ps(min_[0], min_[1]), _mm256_min_ps(min_[2], min_[3]));
    const __m256 maxs =
        _mm256_max_ps(_mm256_max_ps(max_[0], max_[1]), _mm256_max_ps(max_[2], max_[3]));
    float min = FLT_MAX;
    float max = -FLT_MAX;
    for (int lane = 0; lane < 8; ++lane) {
      min = mins[lane] < min ? mins[lane] : min;
      max = maxs[lane] > max ? maxs[lane] : max;
    }
    float scale;
    CalcInt8ScaleFromMinMax(min, max, scale);
    return scale;
  }

 private:
  static constexpr int kChains = 4;

  ZEM_ALWAYS_INLINE void Take(int chain, __m256 values) {
    min_[chain] = _mm256_min_ps(values, min_[chain]);
    max_[chain] = _mm256_max_ps(values, max_[chain]);
  }

  __m256 min_[kChains];
  __m256 max_[kChains];
};

// A NaN comes out as `least`, because _mm256_max_ps returns its second operand when either is NaN.
// ToUint8 therefore makes it 0.
ZEM_ALWAYS_INLINE __m256 Within(__m256 x, float least, float most) {
  return _mm256_min_ps(_mm256_max_ps(x, _mm256_set1_ps(least)), _mm256_set1_ps(most));
}

// What RoundWithin makes of x, from 0 to 255.
ZEM_ALWAYS_INLINE __m256i ToUint8(__m256 x) {
  // Adding a plain 0.5 would turn 0.49999997 into 1, because the sum itself rounds up to 1.0. With
  // this constant it stays 0, while 0.5 still becomes 1 and 2.5 becomes 3. The clamp comes first,
  // so the largest sum is still cut down to 255.
  return _mm256_cvttps_epi32(Within(x, 0, 255) + 0.49999997f);
}

// A pixel is a word: the code and three spare channels.
void QuantizeOneChannel(const float* in, uint8_t* out, int64_t pixels, int zero, float factor) {
  int64_t i = 0;
  for (; i + 8 <= pixels; i += 8) {
    // The bounds are shifted instead of the values: with a zero of 128 the steps run from -128 to
    // 127, and adding 128 gives 0 to 255. Rounding comes before that addition, so in the default
    // mode a tie goes to the even step, not the even code: 0.5 with a zero of 3 gives 3.
    const __m256i steps =
        _mm256_cvtps_epi32(Within(_mm256_loadu_ps(in + i) * factor, -zero, 255 - zero));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + 4 * i),
                        _mm256_add_epi32(steps, _mm256_set1_epi32(zero)));
  }
  for (; i < pixels; ++i) {
    const uint32_t word = SaturateRoundToUInt8(factor * in[i] + zero);
    __builtin_memcpy(out + 4 * i, &word, 4);
  }
}

// Eight bytes of the output at a time: two pixels of up to four channels, or a part of a larger
// one.
void QuantizePixels(const float* in, int channels, uint8_t* out, int64_t pixel, int64_t pixels,
                    float zero, float step) {
  const __m256i lanes = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7);
  const auto first = [&](int count) { return _mm256_cmpgt_epi32(_mm256_set1_epi32(count), lanes); };
  const auto codes = [&](__m256 values, __m256i real) {
    // Lanes that the masked load left out hold 0 and would come out as the zero point. The mask
    // makes their bytes 0 instead.
    const __m256i whole = ToUint8(values / step + zero) & real;
    const __m128i words =
        _mm_packs_epi32(_mm256_castsi256_si128(whole), _mm256_extracti128_si256(whole, 1));
    return _mm_cvtsi128_si64(_mm_packus_epi16(words, words));
  };
  int64_t i = 0;
  if (pixel == 4) {
    // Three channels admit six floats, exactly two pixels, so the load doesn't read past the
    // input.
    const __m256i both = first(2 * channels);
    const __m256i real = _mm256_permute2x128_si256(first(channels), first(channels), 0);
    // Brings the second pixel to lanes 4 to 7. For three channels the order is 0, 1, 2, 3, 3, 4,
    // 5, 6, and `real` then blanks lanes 3 and 7.
    const __m256i spread =
        _mm256_setr_epi32(0, 1, 2, 3, channels, channels + 1, channels + 2, channels + 3);
    for (; i + 2 <= pixels; i += 2) {
      const int64_t bytes = codes(
          _mm256_permutevar8x32_ps(_mm256_maskload_ps(in + i * channels, both), spread), real);
      __builtin_memcpy(out + 4 * i, &bytes, 8);
    }
  }
  for (; i < pixels; ++i) {
    for (int ch = 0; ch < channels; ch += 8) {
      const __m256i real = first(channels - ch);
      const int64_t bytes = codes(_mm256_maskload_ps(in + i * channels + ch, real), real);
      // Ten channels in a pixel of 12 bytes take two rounds: eight bytes at 0, then four at 8, of
      // which the last two are 0. Eight bytes in the second round would run into the next pixel,
      // or past the end after the last one.
      if (pixel - ch >= 8) {
        __builtin_memcpy(out + i * pixel + ch, &bytes, 8);
      } else {
        __builtin_memcpy(out + i * pixel + ch, &bytes, 4);
      }
    }
  }
}

ZEM_ALWAYS_INLINE int8_t* RowOf(const ZEMBuffInt8Proxy& view, int64_t b, int64_t ch, int64_t y) {
  return view.data + b * view.batch_stride + ch * view.plane_stride + y * view.row_stride;
}

// The width in `size` is not used: each caller gives its row helper the width itself.
template <typename Work>
ZEM_ALWAYS_INLINE void ForEachRow(ZEMBuffProxy size, Work work) {
  for (int b = 0; b < size.n; ++b) {
    for (int ch = 0; ch < size.c; ++ch) {
      for (int y = 0; y < size.h; ++y) work(b, ch, y);
    }
  }
}

}  // namespace

void QuantizeInt8ArrayAVX2(const float* x, int8_t* out, float scale, int count) {
  QuantizeRow(
      x, out, count, [=](int64_t) { return _mm256_set1_ps(scale); },
      [=](int64_t) { return scale; });
}

void QuantizeInt8PerElementAVX2(const float* a, int8_t* out, const float* b, int count) {
  QuantizeRow(
      a, out, count, [=](int64_t i) { return _mm256_loadu_ps(b + i); },
      [=](int64_t i) { return b[i]; });
}

ZEMErrorCode_ QuantizeInt8AVX2(const ZEMBuffFp32Proxy& src, const ZEMBuffInt8Proxy& dst,
                               float scale) {
  if (dst.layout_code == kInterleavedLayout) return ZEM_NOT_SUPPORTED;
  // The sizes come from src alone, so dst must have at least as many rows and columns.
  ForEachRow(src, [&](int b, int ch, int y) {
    QuantizeInt8ArrayAVX2(src.row(b, ch, y), RowOf(dst, b, ch, y), scale, src.w);
  });
  return ZEM_OK;
}

ZEMErrorCode_ DequantizeInt8AVX2(const ZEMBuffInt8Proxy& src, const ZEMBuffFp32Proxy& dst,
                                 float scale) {
  if (src.layout_code == kInterleavedLayout) return ZEM_NOT_SUPPORTED;
  const float factor = 1.0f / scale;
  ForEachRow(src, [&](int b, int ch, int y) {
    DequantizeRow(RowOf(src, b, ch, y), dst.row(b, ch, y), src.w, scale, factor);
  });
  return ZEM_OK;
}

ZEMErrorCode_ StaticQuantizeToUInt8AVX2(const ZEMBuffNhwcFp32Proxy& src,
                                        const ZEMBuffNhwc4UInt8Proxy& dst, uint8_t zero_point,
                                        float scale) {
  const float step = scale + kUint8StepEpsilon;
  // Height and width become one run, so within a batch the rows of both buffers must follow each
  // other without padding.
  const int64_t pixels = int64_t{dst.h} * dst.w;
  for (int b = 0; b < dst.n; ++b) {
    const float* in = src.data + b * src.batch_stride;
    uint8_t* out = dst.data + b * dst.batch_stride;
    if (src.c == 1) {
      QuantizeOneChannel(in, out, pixels, zero_point, 1.0f / step);
    } else if (src.c > 1) {
      QuantizePixels(in, src.c, out, dst.pixel_stride, pixels, zero_point, step);
    }
  }
  return ZEM_OK;
}

// Four channels of eight pixels at a time. Rows are padded to eight.
void StaticQuantizePlanesToUInt8AVX2(const ZEMBuffFp32Proxy& src, const ZEMBuffNhwc4UInt8Proxy& dst,
                                     uint8_t zero_point, float scale) {
  const float zero = zero_point;
  // The channel loop counts groups of four here. Six channels make two groups, at bytes 0 and 4 of
  // a pixel, and the second group's two missing channels are written as 0.
  ForEachRow({dst.n, (src.c + 3) / 4, dst.h, 1}, [&](int b, int four, int y) {
    const int first = 4 * four, channels = src.c - first;
    uint8_t* to = dst.data + b * dst.batch_stride + y * dst.row_stride + first;
    for (int64_t x = 0; x < dst.w; x += 8) {
      __m256i words = {};
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) {
        if (i >= channels) continue;
        const __m256 values = _mm256_loadu_ps(src.row(b, first + i, y) + x);
        // ToUint8 stays within 0 to 255, so channel i fills byte i of each word and disturbs no
        // other.
        words = words | _mm256_slli_epi32(ToUint8(values / scale + zero), 8 * i);
      }
      alignas(32) uint32_t pixels[8];
      _mm256_store_si256(reinterpret_cast<__m256i*>(pixels), words);
      // Eight pixels are worked out even where fewer remain, so the check against dst.w keeps the
      // padding out of the output.
      for (int i = 0; i < 8 && x + i < dst.w; ++i, to += dst.pixel_stride)
        __builtin_memcpy(to, &pixels[i], 4);
    }
  });
}

ZEMErrorCode_ StatisticsRangeOfArrayAVX2(const float* data, int count, float& scale) {
  Range range;
  range.Take(data, count);
  scale = range.Scale();
  return ZEM_OK;
}

ZEMErrorCode_ StatisticsRangeOfBuffAVX2(const ZEMBuffFp32Proxy& values, float& scale) {
  Range range;
  // One Range sees every row, so the whole buffer shares a scale. Padding after values.w is left
  // out, as it could widen the range.
  ForEachRow(values, [&](int b, int ch, int y) { range.Take(values.row(b, ch, y), values.w); });
  scale = range.Scale();
  return ZEM_OK;
}

}  // namespace zem
