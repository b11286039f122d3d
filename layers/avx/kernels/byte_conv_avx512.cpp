#include "layers/avx/kernels/byte_conv.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma,avx512f,avx512bw,avx512vnni")

#include "layers/avx/kernels/byte_conv.inl"
#include "layers/avx/kernels/bytes16.h"

namespace zem {
namespace {

struct Dots16 : Bytes16 {
  static constexpr bool kDot = true;
  static constexpr int kPixels = 14;
  static constexpr int kPlanePixels = 12, kPlanePanels = 2;

  ZEM_ALWAYS_INLINE static Ints Dot(Ints sum, Ints unsigned_bytes, Ints signed_bytes) {
    return Ints(_mm512_dpbusd_epi32(__m512i(sum), __m512i(unsigned_bytes), __m512i(signed_bytes)));
  }
  ZEM_ALWAYS_INLINE static Ints DotInPairs(Ints sum, Ints unsigned_bytes, Ints signed_bytes) {
    // A pair's sum is clamped to 16 bits: 255 x 127 x 2 = 64770 comes out as 32767. The
    // multiplication by 1 below only widens the pairs and adds the two of a lane.
    const __m512i pairs = _mm512_maddubs_epi16(__m512i(unsigned_bytes), __m512i(signed_bytes));
    return Ints(_mm512_dpwssd_epi32(__m512i(sum), pairs, _mm512_set1_epi16(1)));
  }

  // 64 columns of 16 channels: whole cache lines, since planes often lie a multiple of 4096 bytes
  // apart. Rows are padded to 32 only.
  static void ToPlanes(const uint8_t* from, uint8_t* to, int64_t plane, int channels,
                       int64_t columns) {
    __m512i v[16], u[16];
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) v[i] = _mm512_loadu_si512(from + i * 64);
#pragma GCC unroll 4
    // v[i] holds columns 4i to 4i + 3, a lane for each channel. After the unpacks, the 16-byte
    // part q of u[i + k] holds channel 4q + k for columns 4i to 4i + 15, so Cross only has to
    // gather four such parts for each channel.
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
      // 20 columns write 32 bytes and 40 write 64, so no store runs past the padding.
      if (columns > 32) {
        Store(to + i * plane, v[i]);
      } else {
        Bytes8::Store(to + i * plane, _mm512_castsi512_si256(v[i]));
      }
    }
  }

  static void Join(const int8_t* const* rows, int columns, uint8_t* to) {
    int64_t x = 0;
    // Runs while more than 32 columns are left, which keeps reads within the padding: 100 columns
    // take two steps, while 70 take one and leave six to Bytes8::Join.
    for (; x + 32 < columns; x += 64, to += 256) {
      __m512i v[4];
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) v[i] = LoadRaised(rows[i] + x);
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
    // The 16-byte part g begins at word g x kStride. Strides up to 4 work, as 3 + 3 x 4 = 15 is
    // the last word loaded.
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
