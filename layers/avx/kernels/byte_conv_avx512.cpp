#include "layers/avx/kernels/byte_conv.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma,avx512f,avx512bw,avx512vnni")

#include "layers/avx/kernels/byte_conv.inl"

namespace zem {
namespace {

// As Bytes8, with dot products.
struct Dots16 {
  typedef int Ints [[gnu::vector_size(64), gnu::may_alias]];
  using Floats = __m512;
  static constexpr int kLanes = 16;
  static constexpr bool kDot = true;
  static constexpr int kPixels = 14;
  static constexpr int kPlanePixels = 12, kPlanePanels = 2;

  ZEM_ALWAYS_INLINE static Ints Load(const void* p) { return Ints(_mm512_loadu_si512(p)); }
  ZEM_ALWAYS_INLINE static void Store(void* p, __m512i v) { _mm512_storeu_si512(p, v); }
  ZEM_ALWAYS_INLINE static Ints Dot(Ints sum, Ints unsigned_bytes, Ints signed_bytes) {
    return Ints(_mm512_dpbusd_epi32(__m512i(sum), __m512i(unsigned_bytes), __m512i(signed_bytes)));
  }
  ZEM_ALWAYS_INLINE static Ints DotInPairs(Ints sum, Ints unsigned_bytes, Ints signed_bytes) {
    const __m512i pairs = _mm512_maddubs_epi16(__m512i(unsigned_bytes), __m512i(signed_bytes));
    return Ints(_mm512_dpwssd_epi32(__m512i(sum), pairs, _mm512_set1_epi16(1)));
  }

  ZEM_ALWAYS_INLINE static Floats LoadFloats(const float* p) { return _mm512_loadu_ps(p); }
  ZEM_ALWAYS_INLINE static Floats ToFloats(Ints v) { return _mm512_cvtepi32_ps(__m512i(v)); }
  ZEM_ALWAYS_INLINE static Floats AtMost(Floats v, float most) {
    return _mm512_min_ps(_mm512_set1_ps(most), v);
  }
  ZEM_ALWAYS_INLINE static Ints Truncate(Floats v) { return Ints(_mm512_cvttps_epi32(v)); }
  ZEM_ALWAYS_INLINE static Ints RoundToEven(Floats v) { return Ints(_mm512_cvtps_epi32(v)); }

  ZEM_ALWAYS_INLINE static __m512i PackUnsigned(const Ints* v, int zero_point) {
    const __m512i zero = _mm512_set1_epi16(static_cast<short>(zero_point));
    return _mm512_packus_epi16(
        _mm512_adds_epi16(_mm512_packs_epi32(__m512i(v[0]), __m512i(v[1])), zero),
        _mm512_adds_epi16(_mm512_packs_epi32(__m512i(v[2]), __m512i(v[3])), zero));
  }
  ZEM_ALWAYS_INLINE static __m512i PackSigned(const Ints* v) {
    return _mm512_packs_epi16(_mm512_packs_epi32(__m512i(v[0]), __m512i(v[1])),
                              _mm512_packs_epi32(__m512i(v[2]), __m512i(v[3])));
  }
  ZEM_ALWAYS_INLINE static __m512i AtLeast(__m512i codes, int8_t least) {
    return _mm512_max_epi8(codes, _mm512_set1_epi8(least));
  }
  ZEM_ALWAYS_INLINE static __m512i ByVector(__m512i v) {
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
      const __m128i quarter = i == 0   ? _mm512_castsi512_si128(v)
                              : i == 1 ? _mm512_extracti32x4_epi32(v, 1)
                              : i == 2 ? _mm512_extracti32x4_epi32(v, 2)
                                       : _mm512_extracti32x4_epi32(v, 3);
      _mm_storeu_si128(static_cast<__m128i*>(to), quarter);
    }
  }

  // 64 columns of 16 channels: whole cache lines, since planes often lie a multiple of 4096 bytes
  // apart. Rows are padded to 32 only.
  static void ToPlanes(const uint8_t* from, uint8_t* to, int64_t plane, int channels,
                       int64_t columns) {
    __m512i v[16], u[16];
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) v[i] = _mm512_loadu_si512(from + i * 64);
#pragma GCC unroll 4
    for (int i = 0; i < 16; i += 4) {
      const __m512i a = _mm512_unpacklo_epi32(v[i], v[i + 1]);
      const __m512i b = _mm512_unpacklo_epi32(v[i + 2], v[i + 3]);
      const __m512i c = _mm512_unpackhi_epi32(v[i], v[i + 1]);
      const __m512i d = _mm512_unpackhi_epi32(v[i + 2], v[i + 3]);
      u[i] = _mm512_unpacklo_epi64(a, b);
      u[i + 1] = _mm512_unpackhi_epi64(a, b);
      u[i + 2] = _mm512_unpacklo_epi64(c, d);
      u[i + 3] = _mm512_unpackhi_epi64(c, d);
    }
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) Cross(u[i], u[i + 4], u[i + 8], u[i + 12], v + i, 4);
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) {
      if (i >= channels) return;
      if (columns > 32) {
        Store(to + i * plane, v[i]);
      } else {
        Bytes8::Store(to + i * plane, _mm512_castsi512_si256(v[i]));
      }
    }
  }

  static void Join(const int8_t* const* rows, int columns, uint8_t* to) {
    int64_t x = 0;
    for (; x + 32 < columns; x += 64, to += 256) {
      __m512i v[4];
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i)
        v[i] = _mm512_xor_si512(_mm512_loadu_si512(rows[i] + x), _mm512_set1_epi8(-128));
      const __m512i a = _mm512_unpacklo_epi8(v[0], v[1]), b = _mm512_unpacklo_epi8(v[2], v[3]);
      const __m512i c = _mm512_unpackhi_epi8(v[0], v[1]), d = _mm512_unpackhi_epi8(v[2], v[3]);
      Cross(_mm512_unpacklo_epi16(a, b), _mm512_unpackhi_epi16(a, b), _mm512_unpacklo_epi16(c, d),
            _mm512_unpackhi_epi16(c, d), v, 1);
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) Store(to + 64 * i, v[i]);
    }
    if (x >= columns) return;
    const int8_t* const rest[] = {rows[0] + x, rows[1] + x, rows[2] + x, rows[3] + x};
    Bytes8::Join(rest, 32, to);
  }

  template <int kStride>
  ZEM_ALWAYS_INLINE static Ints Windows(const uint8_t* p, __m128i four) {
    const Ints words = Ints{0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3} +
                       Ints{0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3} * kStride;
    return Ints(_mm512_shuffle_epi8(_mm512_permutexvar_epi32(__m512i(words), __m512i(Load(p))),
                                    _mm512_broadcast_i32x4(four)));
  }

 private:
  // to[i x step] = the i-th 16 bytes of a, b, c and d.
  ZEM_ALWAYS_INLINE static void Cross(__m512i a, __m512i b, __m512i c, __m512i d, __m512i* to,
                                      int step) {
    const __m512i e = _mm512_shuffle_i32x4(a, b, 0x44), f = _mm512_shuffle_i32x4(c, d, 0x44);
    const __m512i g = _mm512_shuffle_i32x4(a, b, 0xee), h = _mm512_shuffle_i32x4(c, d, 0xee);
    to[0] = _mm512_shuffle_i32x4(e, f, 0x88);
    to[step] = _mm512_shuffle_i32x4(e, f, 0xdd);
    to[2 * step] = _mm512_shuffle_i32x4(g, h, 0x88);
    to[3 * step] = _mm512_shuffle_i32x4(g, h, 0xdd);
  }
};

}  // namespace

constinit const ByteConvKernels ByteConvKernels::kAvx512Vnni = kWithDots<Dots16>;

}  // namespace zem
