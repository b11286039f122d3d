/*
 * Supplies the 512-bit counterpart of Bytes8, with the same names and meanings, so that one
 * template can be compiled for either width. Sums pass from Ints through floats and rounding back
 * to Ints; four such vectors are then packed into one of codes, put in order by ByVector or ByLane
 * and stored whole or in parts. Packing works within 16-byte parts, so packed codes must be
 * reordered before they are stored as consecutive ones.
 */
#pragma once

#include "layers/avx/kernels/bytes8.h"

// Bytes8 with 16 lanes. Included inside a region that allows AVX-512 with bytes.
namespace zem {
namespace {

struct Bytes16 {
  // may_alias lets these vectors be used on memory of other types.
  typedef int Ints [[gnu::vector_size(64), gnu::may_alias]];
  using Floats = __m512;
  using Bytes = __m512i;
  static constexpr int kLanes = 16;

  ZEM_ALWAYS_INLINE static Ints Load(const void* p) { return Ints(_mm512_loadu_si512(p)); }
  ZEM_ALWAYS_INLINE static void Store(void* p, __m512i v) { _mm512_storeu_si512(p, v); }
  ZEM_ALWAYS_INLINE static Floats LoadFloats(const float* p) { return _mm512_loadu_ps(p); }
  ZEM_ALWAYS_INLINE static Floats ToFloats(Ints v) { return _mm512_cvtepi32_ps(__m512i(v)); }
  ZEM_ALWAYS_INLINE static Floats AtMost(Floats v, float most) {
    // The order of operands matters: the instruction returns the second one if either is NaN, so a
    // NaN in v survives.
    return _mm512_min_ps(_mm512_set1_ps(most), v);
  }
  ZEM_ALWAYS_INLINE static Ints Truncate(Floats v) { return Ints(_mm512_cvttps_epi32(v)); }
  // Follows the current rounding mode, which is to even by default.
  ZEM_ALWAYS_INLINE static Ints RoundToEven(Floats v) { return Ints(_mm512_cvtps_epi32(v)); }
  ZEM_ALWAYS_INLINE static Ints NearestProduct(Ints a, Floats b) {
    // Floats of this size are 1 apart, so the addition itself rounds: 2.6 gives the bits
    // 0x4b400003, and 3 is left.
    return Ints(_mm512_fmadd_ps(ToFloats(a), b, Floats{} + 0x1.8p23f)) - 0x4b400000;
  }

  ZEM_ALWAYS_INLINE static __m512i PackUnsigned(const Ints* v, int zero_point) {
    const __m512i zero = _mm512_set1_epi16(static_cast<short>(zero_point));
    // The zero point is added with saturation after the first packing, so large sums can't wrap:
    // 40000 becomes 32767, stays there and ends as 255.
    return _mm512_packus_epi16(
        _mm512_adds_epi16(_mm512_packs_epi32(__m512i(v[0]), __m512i(v[1])), zero),
        _mm512_adds_epi16(_mm512_packs_epi32(__m512i(v[2]), __m512i(v[3])), zero));
  }
  ZEM_ALWAYS_INLINE static __m512i PackSigned(const Ints* v) {
    return _mm512_packs_epi16(_mm512_packs_epi32(__m512i(v[0]), __m512i(v[1])),
                              _mm512_packs_epi32(__m512i(v[2]), __m512i(v[3])));
  }
  ZEM_ALWAYS_INLINE static __m512i Within(__m512i codes, const CodeLimits& limits) {
    // The lower limit is applied last, so it wins if the limits cross.
    return _mm512_max_epi8(_mm512_min_epi8(codes, _mm512_set1_epi8(limits.most)),
                           _mm512_set1_epi8(limits.least));
  }
  ZEM_ALWAYS_INLINE static __m512i ByVector(__m512i v) {
    // The k-th word of every 16-byte part belongs to v[k], so words 0, 4, 8 and 12 together are
    // all of v[0].
    return _mm512_permutexvar_epi32(
        _mm512_setr_epi32(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15), v);
  }
  ZEM_ALWAYS_INLINE static __m512i ByLane(__m512i v) {
    return _mm512_shuffle_epi8(v, _mm512_broadcast_i32x4(_mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2,
                                                                       6, 10, 14, 3, 7, 11, 15)));
  }
  template <int kVectors>
  ZEM_ALWAYS_INLINE static void StorePart(void* to, __m512i v, int i) {
    if constexpr (kVectors == 2) {
      Bytes8::Store(to, i ? _mm512_extracti64x4_epi64(v, 1) : _mm512_castsi512_si256(v));
    } else {
      // The extraction needs a constant index, hence a branch for each quarter.
      const __m128i quarter = i == 0   ? _mm512_castsi512_si128(v)
                              : i == 1 ? _mm512_extracti32x4_epi32(v, 1)
                              : i == 2 ? _mm512_extracti32x4_epi32(v, 2)
                                       : _mm512_extracti32x4_epi32(v, 3);
      _mm_storeu_si128(static_cast<__m128i*>(to), quarter);
    }
  }

  ZEM_ALWAYS_INLINE static Ints Lanes() {
    return Ints{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  }
  template <typename Code>
  ZEM_ALWAYS_INLINE static Ints Widen(const Code* codes) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(codes));
    return Ints(std::is_signed_v<Code> ? _mm512_cvtepi8_epi32(bytes) : _mm512_cvtepu8_epi32(bytes));
  }
  ZEM_ALWAYS_INLINE static Bytes LoadRaised(const int8_t* p) {
    // Flipping the top bit adds 128: -128 becomes 0 and 127 becomes 255.
    return _mm512_xor_si512(_mm512_loadu_si512(p), _mm512_set1_epi8(-128));
  }
  ZEM_ALWAYS_INLINE static Bytes LoadGroup(const void* p) {
    // The upper 32 bytes are undefined after this cast; StoreGroup writes only the lower ones.
    return _mm512_castsi256_si512(__m256i(Bytes8::Load(p)));
  }
  ZEM_ALWAYS_INLINE static void StoreGroup(void* p, Bytes v) {
    Bytes8::Store(p, _mm512_castsi512_si256(v));
  }
};

}  // namespace
}  // namespace zem
