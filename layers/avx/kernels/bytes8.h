#pragma once

#include "zem/layers/quant/rounding.h"

// The vector type of byte_conv.inl with 8 lanes. Included inside a region that allows AVX2.
namespace zem {
namespace {

struct Bytes8 {
  // Not __m256i: that is a vector of 64-bit numbers, and with dot products g++ then writes every
  // sum to memory in every step.
  typedef int Ints [[gnu::vector_size(32), gnu::may_alias]];
  using Floats = __m256;
  using Bytes = __m256i;
  static constexpr int kLanes = 8;
  static constexpr bool kDot = false;
  static constexpr int kPixels = 4;  // of a uint8 tile

  ZEM_ALWAYS_INLINE static Ints Load(const void* p) {
    return Ints(_mm256_loadu_si256(static_cast<const __m256i*>(p)));
  }
  ZEM_ALWAYS_INLINE static void Store(void* p, __m256i v) {
    _mm256_storeu_si256(static_cast<__m256i*>(p), v);
  }
  // sum + the four products of a lane, by way of pairs that saturate at 16 bits.
  ZEM_ALWAYS_INLINE static Ints DotInPairs(Ints sum, Ints unsigned_bytes, Ints signed_bytes) {
    const __m256i pairs = _mm256_maddubs_epi16(__m256i(unsigned_bytes), __m256i(signed_bytes));
    return DotWords(sum, Ints(pairs), Ints(_mm256_set1_epi16(1)));
  }
  // sum + the two products of a lane's 16-bit numbers.
  ZEM_ALWAYS_INLINE static Ints DotWords(Ints sum, Ints a, Ints b) {
    return Ints(_mm256_add_epi32(__m256i(sum), _mm256_madd_epi16(__m256i(a), __m256i(b))));
  }

  ZEM_ALWAYS_INLINE static Floats LoadFloats(const float* p) { return _mm256_loadu_ps(p); }
  ZEM_ALWAYS_INLINE static Floats ToFloats(Ints v) { return _mm256_cvtepi32_ps(__m256i(v)); }
  // NaN stays. It and all that is too low become the lowest int32, which packing saturates.
  ZEM_ALWAYS_INLINE static Floats AtMost(Floats v, float most) {
    return _mm256_min_ps(_mm256_set1_ps(most), v);
  }
  ZEM_ALWAYS_INLINE static Ints Truncate(Floats v) { return Ints(_mm256_cvttps_epi32(v)); }
  ZEM_ALWAYS_INLINE static Ints RoundToEven(Floats v) { return Ints(_mm256_cvtps_epi32(v)); }
  // The nearest whole numbers to the products, which must lie within 2^22 of 0: added to 1.5 x
  // 2^23, they are its last bits.
  ZEM_ALWAYS_INLINE static Ints NearestProduct(Ints a, Floats b) {
    return Ints(_mm256_fmadd_ps(ToFloats(a), b, Floats{} + 0x1.8p23f)) - 0x4b400000;
  }

  // Four vectors become one of codes: each 16 bytes hold four of v[0], four of v[1] and so on.
  ZEM_ALWAYS_INLINE static __m256i PackUnsigned(const Ints* v, int zero_point) {
    const __m256i zero = _mm256_set1_epi16(static_cast<short>(zero_point));
    return _mm256_packus_epi16(
        _mm256_adds_epi16(_mm256_packs_epi32(__m256i(v[0]), __m256i(v[1])), zero),
        _mm256_adds_epi16(_mm256_packs_epi32(__m256i(v[2]), __m256i(v[3])), zero));
  }
  ZEM_ALWAYS_INLINE static __m256i PackSigned(const Ints* v) {
    return _mm256_packs_epi16(_mm256_packs_epi32(__m256i(v[0]), __m256i(v[1])),
                              _mm256_packs_epi32(__m256i(v[2]), __m256i(v[3])));
  }
  ZEM_ALWAYS_INLINE static __m256i Within(__m256i codes, const CodeLimits& limits) {
    return _mm256_max_epi8(_mm256_min_epi8(codes, _mm256_set1_epi8(limits.most)),
                           _mm256_set1_epi8(limits.least));
  }
  // Of packed codes: all of v[0], then all of v[1] and so on.
  ZEM_ALWAYS_INLINE static __m256i ByVector(__m256i v) {
    return _mm256_permutevar8x32_epi32(v, _mm256_setr_epi32(0, 4, 1, 5, 2, 6, 3, 7));
  }
  // Or lane after lane, the four codes of each.
  ZEM_ALWAYS_INLINE static __m256i ByLane(__m256i v) {
    return _mm256_shuffle_epi8(v, _mm256_broadcastsi128_si256(_mm_setr_epi8(
                                      0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15)));
  }
  // The codes of the i-th kVectors vectors.
  template <int kVectors>
  ZEM_ALWAYS_INLINE static void StorePart(void* to, __m256i v, int i) {
    const __m128i half =
        i >= 2 / kVectors ? _mm256_extracti128_si256(v, 1) : _mm256_castsi256_si128(v);
    if constexpr (kVectors == 2) {
      _mm_storeu_si128(static_cast<__m128i*>(to), half);
    } else {
      _mm_storel_epi64(static_cast<__m128i*>(to), i % 2 ? _mm_unpackhi_epi64(half, half) : half);
    }
  }

  ZEM_ALWAYS_INLINE static Ints Lanes() { return Ints{0, 1, 2, 3, 4, 5, 6, 7}; }
  // As many codes as there are lanes.
  template <typename Code>
  ZEM_ALWAYS_INLINE static Ints Widen(const Code* codes) {
    const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(codes));
    return Ints(std::is_signed_v<Code> ? _mm256_cvtepi8_epi32(bytes) : _mm256_cvtepu8_epi32(bytes));
  }
  // 32 codes, whatever the width.
  ZEM_ALWAYS_INLINE static Bytes LoadGroup(const void* p) { return __m256i(Load(p)); }
  ZEM_ALWAYS_INLINE static void StoreGroup(void* p, Bytes v) { Store(p, v); }

  // 32 columns of 8 channels, as ByLane leaves them, to their planes.
  static void ToPlanes(const uint8_t* from, uint8_t* to, int64_t plane, int channels,
                       int64_t /*columns*/) {
    __m256i v[8], u[8];
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i) v[i] = __m256i(Load(from + i * 32));
#pragma GCC unroll 2
    for (int i = 0; i < 8; i += 4) {
      const __m256i a = _mm256_unpacklo_epi32(v[i], v[i + 1]);
      const __m256i b = _mm256_unpacklo_epi32(v[i + 2], v[i + 3]);
      const __m256i c = _mm256_unpackhi_epi32(v[i], v[i + 1]);
      const __m256i d = _mm256_unpackhi_epi32(v[i + 2], v[i + 3]);
      u[i] = _mm256_unpacklo_epi64(a, b);
      u[i + 1] = _mm256_unpackhi_epi64(a, b);
      u[i + 2] = _mm256_unpacklo_epi64(c, d);
      u[i + 3] = _mm256_unpackhi_epi64(c, d);
    }
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i) {
      if (i >= channels) return;
      Store(to + i * plane, i < 4 ? _mm256_permute2x128_si256(u[i], u[i + 4], 0x20)
                                  : _mm256_permute2x128_si256(u[i - 4], u[i], 0x31));
    }
  }

  // 32 codes + 128.
  ZEM_ALWAYS_INLINE static __m256i LoadRaised(const int8_t* p) {
    return _mm256_xor_si256(__m256i(Load(p)), _mm256_set1_epi8(-128));
  }

  static void Join(const int8_t* const* rows, int columns, uint8_t* to) {
    for (int64_t x = 0; x < columns; x += 32, to += 128) {
      __m256i v[4];
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) v[i] = LoadRaised(rows[i] + x);
      const __m256i a = _mm256_unpacklo_epi8(v[0], v[1]), b = _mm256_unpacklo_epi8(v[2], v[3]);
      const __m256i c = _mm256_unpackhi_epi8(v[0], v[1]), d = _mm256_unpackhi_epi8(v[2], v[3]);
      const __m256i e = _mm256_unpacklo_epi16(a, b), f = _mm256_unpackhi_epi16(a, b);
      const __m256i g = _mm256_unpacklo_epi16(c, d), h = _mm256_unpackhi_epi16(c, d);
      Store(to, _mm256_permute2x128_si256(e, f, 0x20));
      Store(to + 32, _mm256_permute2x128_si256(g, h, 0x20));
      Store(to + 64, _mm256_permute2x128_si256(e, f, 0x31));
      Store(to + 96, _mm256_permute2x128_si256(g, h, 0x31));
    }
  }

  // Lane i takes the bytes that `four` names for lane i % 4, counted from p + i / 4 x 4 kStride.
  template <int kStride>
  ZEM_ALWAYS_INLINE static Ints Windows(const uint8_t* p, __m128i four) {
    const __m256i both = _mm256_loadu2_m128i(reinterpret_cast<const __m128i*>(p + 4 * kStride),
                                             reinterpret_cast<const __m128i*>(p));
    return Ints(_mm256_shuffle_epi8(both, _mm256_broadcastsi128_si256(four)));
  }
};

template <class I>
ZEM_ALWAYS_INLINE typename I::Ints Spread(const void* four_bytes) {
  int word;
  __builtin_memcpy(&word, four_bytes, sizeof(word));
  return typename I::Ints{} + word;
}

// As RoundWithin, of sums x out_scale / scales. Packing limits it from below.
template <class I>
ZEM_ALWAYS_INLINE typename I::Ints Int8Codes(typename I::Ints sums, float out_scale,
                                             typename I::Floats scales) {
  using Ints = typename I::Ints;
  using Floats = typename I::Floats;
  const Floats x = I::AtMost(I::ToFloats(sums) * out_scale / scales, 127);
  return I::Truncate(x + Floats((Ints(x) & INT32_MIN) | Ints(Floats{} + 0.49999997f)));
}

}  // namespace
}  // namespace zem
