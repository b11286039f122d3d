/*
 * Runs the inner loops of quantised layers with AVX2: sums and rounding of row pairs, limits,
 * means, window maxima, expansion to floats, pixel shuffle and an int8 linear layer. Most loops
 * take 32 codes at a time and let loads and stores run into the rows' padding instead of handling
 * a remainder. The functions share no state except through the buffers they are given. In the
 * linear layer, SplitCodesAVX2 must fill the scratch memory for a pair of planes before LinearTile
 * reads it for each group of four outputs.
 */
#include "layers/avx/kernels/byte_layers.h"
#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/quantize.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/bytes8.h"
#include "layers/avx/kernels/counts.h"
#include "layers/quant/pair_sums.h"
#include "zem/layers/quant/rounding.h"

namespace zem {
namespace {

using Ints = Bytes8::Ints;

struct Avx2Pairs {
  static constexpr int kLanes = 8;
  typedef int Sums [[gnu::vector_size(32)]];

  // Each lane counts as two signed 16-bit numbers, whose products are added. The sum overflows
  // only if all four numbers are -32768.
  ZEM_ALWAYS_INLINE static Sums Dot(Sums a, Sums b) {
    return Sums(_mm256_madd_epi16(__m256i(a), __m256i(b)));
  }
  ZEM_ALWAYS_INLINE static Sums Add(Sums a, Sums b) {
    return Sums(_mm256_add_epi32(__m256i(a), __m256i(b)));
  }
};

ZEM_ALWAYS_INLINE __m128i LoadEight(const void* bytes) {
  return _mm_loadl_epi64(static_cast<const __m128i*>(bytes));
}

// Both operands are loaded before the store, so they may overlap, as they do in LargestCodesAVX2.
ZEM_ALWAYS_INLINE void KeepLarger(int8_t* kept, const int8_t* codes) {
  const __m256i larger = _mm256_max_epi8(__m256i(Bytes8::Load(kept)), __m256i(Bytes8::Load(codes)));
  Bytes8::Store(kept, larger);
}

// The codes at even offsets, as 16-bit numbers from 0 to 255. Without a sign, packing to unsigned
// bytes keeps their bits: -1 becomes 255 and is stored as 0xff.
ZEM_ALWAYS_INLINE __m256i EverySecond(const int8_t* codes) {
  return _mm256_and_si256(__m256i(Bytes8::Load(codes)), _mm256_set1_epi16(0xff));
}

// Four outputs x kRows rows share what they load.
template <int kRows>
ZEM_ALWAYS_INLINE void LinearTile(const LinearInt8AVX2Param& param, int64_t inputs, int first,
                                  float* out, int64_t out_stride) {
  const int64_t size = SplitSize(inputs);
  const int8_t* weights[4];
#pragma GCC unroll 4
  // Behind the last output its row is repeated: with 6 outputs, the second tile uses rows 4, 5, 5,
  // 5. The surplus sums land in the padding of the output row.
  for (int i = 0; i < 4; ++i)
    weights[i] = param.weights + Min(first + i, param.outputs - 1) * inputs;
  Ints sums[kRows][4] = {};
  const auto add = [&](int64_t begin, const uint8_t* x, int factor) __attribute__((always_inline)) {
    const Ints factors = Ints(_mm256_set1_epi16(static_cast<short>(factor)));
    // The last step can read up to 31 weights of the next row. They are multiplied by the zeros
    // that SplitCodesAVX2 puts behind the inputs.
    for (int64_t k = begin; k < inputs; k += 32) {
#pragma GCC unroll 8
      for (int i = 0; i < 4 * kRows; ++i) {
        const int row = i % kRows, output = i / kRows;
        // Halves are at most 128, so a pair lies between -32768 and 2 x 128 x 127 = 32512 and
        // never saturates.
        const __m256i pairs = _mm256_maddubs_epi16(__m256i(Bytes8::Load(x + 2 * row * size + k)),
                                                   __m256i(Bytes8::Load(weights[output] + k)));
        sums[row][output] = Bytes8::DotWords(sums[row][output], Ints(pairs), factors);
      }
    }
  };
  add(0, param.scratch, 2);
  // Takes off what rounding the halves up has added: code 5 is 133 when raised, its half is 67,
  // and 2 x 67 - 1 = 133. If exact_from equals the inputs, nothing is taken off and the code
  // counts as 6.
  add(param.exact_from, param.scratch + size, -1);
  const __m128i begin = _mm_loadu_si128(reinterpret_cast<const __m128i*>(param.bias_comp + first));
#pragma GCC unroll 2
  for (int row = 0; row < kRows; ++row) {
    // Two rounds of horizontal adds leave one partial sum for each output in either 128-bit half;
    // adding the halves completes them.
    const __m256i halves =
        _mm256_hadd_epi32(_mm256_hadd_epi32(__m256i(sums[row][0]), __m256i(sums[row][1])),
                          _mm256_hadd_epi32(__m256i(sums[row][2]), __m256i(sums[row][3])));
    const __m128i four =
        _mm_add_epi32(_mm256_castsi256_si128(halves), _mm256_extracti128_si256(halves, 1));
    // The sums are of code + 128, so they contain 128 x the sum of a row's weights on top.
    // bias_comp is added as integers, before the conversion can round.
    _mm_storeu_ps(out + row * out_stride + first, _mm_cvtepi32_ps(_mm_add_epi32(four, begin)));
  }
}

}  // namespace

void SumPairRowAVX2(const PairRow& row) { SumPairRow<Avx2Pairs, 3>(row); }

void RoundPairRowAVX2(const int32_t* sums, int64_t width, float scale, float divisor,
                      int8_t* codes) {
  // Both kinds of rows are padded to 32.
  for (int64_t x = 0; x < width; x += 32) {
    Ints rounded[4];
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
      // Vectors that begin at or behind the width aren't computed: with a width of 10, two are
      // rounded and codes 16 to 31 become 0.
      rounded[i] = x + 8 * i < width ? Int8Codes<Bytes8>(Bytes8::Load(sums + x + 8 * i), scale,
                                                         _mm256_set1_ps(divisor))
                                     : Ints{};
    }
    Bytes8::Store(codes + x, Bytes8::ByVector(Bytes8::PackSigned(rounded)));
  }
}

void LimitCodesAVX2(const int8_t* in, int8_t* out, int64_t count, const CodeLimits& limits) {
  const CodeLimits held = limits;  // stores of bytes could change it
  for (int64_t i = 0; i < count; i += kCodesAtOnce)
    Bytes8::Store(out + i, Bytes8::Within(__m256i(Bytes8::Load(in + i)), held));
}

// Lanes are planes, so eight pixels of each are turned round. Every 256 pixels begin a new sum.
void AveragePlanesInt8AVX2(const ZEMBuffInt8Proxy& planes, float scale, float* means) {
  constexpr int kPass = 256;
  const int64_t eights = DequantisedInVectors(planes.w);
  const float reciprocal = 1 / scale;
  __m256 total = {}, sum = {};
  int added = 0;
  for (int64_t y = 0; y < planes.h; ++y) {
    const int8_t* row = planes.data + y * planes.row_stride;
    for (int64_t x = 0; x < planes.w; x += 8) {
      __m128i v[8], pixels[4];
#pragma GCC unroll 8
      // With fewer than eight planes the last one fills the other lanes, whose means are dropped
      // at the end. At least one plane is needed.
      for (int i = 0; i < 8; ++i)
        v[i] = LoadEight(row + x + Min(i, planes.c - 1) * planes.plane_stride);
#pragma GCC unroll 4
      // Working in place is possible because v[i] is written only after v[2i] and v[2i + 1] have
      // been read.
      for (int i = 0; i < 4; ++i) v[i] = _mm_unpacklo_epi8(v[2 * i], v[2 * i + 1]);
      const __m128i a = _mm_unpacklo_epi16(v[0], v[1]), b = _mm_unpackhi_epi16(v[0], v[1]);
      const __m128i c = _mm_unpacklo_epi16(v[2], v[3]), d = _mm_unpackhi_epi16(v[2], v[3]);
      pixels[0] = _mm_unpacklo_epi32(a, c);
      pixels[1] = _mm_unpackhi_epi32(a, c);
      pixels[2] = _mm_unpacklo_epi32(b, d);
      pixels[3] = _mm_unpackhi_epi32(b, d);
#pragma GCC unroll 8
      for (int i = 0; i < 8; ++i) {
        if (x + i >= planes.w) break;
        const __m128i pixel = i % 2 ? _mm_srli_si128(pixels[i / 2], 8) : pixels[i / 2];
        const __m256 codes = _mm256_cvtepi32_ps(_mm256_cvtepi8_epi32(pixel));
        // The reciprocal is itself rounded, so a product can differ from the quotient in its last
        // bit. Which pixels use which form therefore matters for an exact match.
        sum += x < eights ? codes * reciprocal : codes / scale;
        if (++added % kPass > 0) continue;
        total = sum + total;
        sum = __m256{};
      }
    }
  }
  // Adds the unfinished pass: of 300 pixels, 256 are in the total already and 44 are still in sum.
  if (added % kPass > 0) total = sum + total;
  const __m256 mean = total / static_cast<float>(int64_t{planes.h} * planes.w);
  for (int i = 0; i < planes.c; ++i) means[i] = mean[i];
}

void LargestCodesAVX2(const CodeWindows& windows, int8_t* scratch, int8_t* largest, int count) {
  const int64_t size = windows.size, end = windows.left + windows.rows.w;
  __builtin_memset(scratch, -128, size);
  for (int64_t y = 0; y < windows.rows.h; ++y) {
    const int8_t* const row = windows.rows.data + y * windows.rows.row_stride;
    for (int64_t x = 0; x < windows.rows.w; x += 32)
      KeepLarger(scratch + windows.left + x, row + x);
  }
  if (end < size) __builtin_memset(scratch + end, -128, size - end);  // over the rows' padding
  // Each code reaches twice as far to the right after every step, at last as far as the windows.
  for (int64_t reach = 1, step; reach < windows.kernel; reach += step) {
    step = Min(reach, windows.kernel - reach);
    // Going upwards matters: what lies to the right must still have the reach of the previous step
    // when it is read.
    for (int64_t x = 0; x < size - step; x += 32) KeepLarger(scratch + x, scratch + x + step);
  }
  if (windows.stride != 2) {
    for (int x = 0; x < count; ++x) largest[x] = scratch[int64_t{x} * windows.stride];
    return;
  }
  for (int64_t x = 0; x < count; x += 32) {
    // Takes 64 codes for 32 results, so it can read beyond the windows into the scratch memory's
    // spare codes. Packing works within 128-bit halves and leaves the quarters in the order 0, 2,
    // 1, 3, which the permutation undoes.
    const __m256i packed =
        _mm256_packus_epi16(EverySecond(scratch + 2 * x), EverySecond(scratch + 2 * x + 32));
    Bytes8::Store(largest + x, _mm256_permute4x64_epi64(packed, 0b11'01'10'00));
  }
}

void ExpandRowsInFoursAVX2(const int8_t* codes, int rows, int64_t columns, const float* factors,
                           float* packed) {
  if (rows == 1) {
    for (int64_t i = 0; i < columns; ++i) packed[i] = codes[i] * factors[0];
    return;
  }
  for (int first = 0; first < rows; first += 4) {
    const int8_t* from[4];
    __m256 scale;
#pragma GCC unroll 4
    for (int r = 0; r < 4; ++r) {
      // With 5 rows, the second group is row 4 four times, each with its own factor.
      const int64_t row = Min(first + r, rows - 1);
      from[r] = codes + row * columns;
      scale[r] = scale[r + 4] = factors[row];
    }
    int64_t i = 0;
    for (; i + 8 <= columns; i += 8, packed += 32) {
      // Interleaving twice puts the four rows' codes of one column side by side. Eight neighbours
      // are then two columns, which is why scale holds the four factors twice.
      const __m128i upper = _mm_unpacklo_epi8(LoadEight(from[0] + i), LoadEight(from[1] + i));
      const __m128i lower = _mm_unpacklo_epi8(LoadEight(from[2] + i), LoadEight(from[3] + i));
      const __m128i fours[] = {_mm_unpacklo_epi16(upper, lower), _mm_unpackhi_epi16(upper, lower)};
#pragma GCC unroll 4
      for (int v = 0; v < 4; ++v) {
        const __m128i eight = v % 2 ? _mm_srli_si128(fours[v / 2], 8) : fours[v / 2];
        _mm256_storeu_ps(packed + 8 * v, _mm256_cvtepi32_ps(_mm256_cvtepi8_epi32(eight)) * scale);
      }
    }
    // Single columns, so that no code behind the row is read.
    for (; i < columns; ++i) {
#pragma GCC unroll 4
      for (int r = 0; r < 4; ++r) *packed++ = from[r][i] * scale[r];
    }
  }
}

// An input pixel holds four bytes for each output channel: one for each of its four output pixels.
void PixelShuffleByTwoNhwc4UInt8AVX2(const ZEMBuffNhwc4UInt8Proxy& in,
                                     const ZEMBuffNhwc4UInt8Proxy& out) {
  // Turns four channels of four bytes into four output pixels of four channels: bytes 0, 4, 8 and
  // 12 are the first pixel.
  const __m128i by_pixel = _mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15);
  const int64_t pixel = out.pixel_stride, row = out.row_stride, apart = in.pixel_stride;
  const int64_t width = in.w, channels = out.c;
  // All pictures are walked as one tall picture, so they must follow one another without a gap in
  // both buffers.
  for (int64_t y = 0; y < int64_t{in.n} * in.h; ++y) {
    for (int64_t c = 0; c < channels; c += 4) {
      // Channels that don't exist are neither read nor left undefined: with three channels, the
      // fourth byte of each output pixel becomes 0. The stores still write whole words.
      const __m128i within = _mm_cmpgt_epi32(_mm_set1_epi32(static_cast<int>(channels - c)),
                                             _mm_setr_epi32(0, 1, 2, 3));
      const uint8_t* from = in.data + y * in.row_stride + 4 * c;
      uint8_t* to = out.data + 2 * y * row + c;
      for (int64_t x = 0; x < width; ++x, from += apart, to += 2 * pixel) {
        const auto four = __v4si(_mm_shuffle_epi8(
            _mm_maskload_epi32(reinterpret_cast<const int*>(from), within), by_pixel));
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) {
          const int word = four[i];
          // Words 0 and 1 go to the upper output row, 2 and 3 to the lower one.
          __builtin_memcpy(to + i / 2 * row + i % 2 * pixel, &word, sizeof(word));
        }
      }
    }
  }
}

void SplitCodesAVX2(const int8_t* codes, int count, const SplitCodes& split) {
  const __m256i places = _mm256_setr_epi64x(0x0706050403020100, 0x0f0e0d0c0b0a0908,
                                            0x1716151413121110, 0x1f1e1d1c1b1a1918);
  for (int64_t i = 0; i < count; i += 32) {
    const __m256i left = _mm256_set1_epi8(static_cast<char>(Min(count - i, 32)));
    // Clears what lies behind the count: of 40 codes, the second step keeps places 0 to 7. The
    // comparison is signed, which suits values up to 32.
    const __m256i raised = Bytes8::LoadRaised(codes + i) & _mm256_cmpgt_epi8(left, places);
    // The average with 0 rounds up, so 255 becomes 128 and its odd part 1 makes up the difference.
    Bytes8::Store(split.halves + i, _mm256_avg_epu8(raised, __m256i{}));
    Bytes8::Store(split.odds + i, raised & _mm256_set1_epi8(1));
  }
}

void LinearInt8AVX2(const LinearInt8AVX2Param& param, const ZEMBuffInt8Proxy& in,
                    const ZEMBuffFp32Proxy& sums) {
  const int64_t rows = int64_t{in.n} * in.c, size = SplitSize(in.w);
  for (int64_t y = 0; y < rows; y += 2) {
    // The count must come as a compile-time constant, because it is a template argument of
    // LinearTile.
    WithConstant<2>(rows - y, [&](auto count) {
      for (int r = 0; r < count; ++r) {
        // Each plane takes two blocks of the scratch memory, halves and then odds, which is the
        // layout LinearTile expects.
        uint8_t* const halves = param.scratch + 2 * r * size;
        SplitCodesAVX2(in.data + (y + r) * in.plane_stride, in.w, {halves, halves + size});
      }
      for (int first = 0; first < param.outputs; first += 4)
        LinearTile<count>(param, in.w, first, sums.data + y * sums.plane_stride, sums.plane_stride);
    });
  }
}

}  // namespace zem
