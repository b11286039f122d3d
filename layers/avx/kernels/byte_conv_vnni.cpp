/*
 * Provides the AVX-VNNI kernels for byte convolutions by adding 256-bit dot products to Bytes8 and
 * handing the result to kWithDots.
 */
#include "layers/avx/kernels/byte_conv.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma,avxvnni")

#include "layers/avx/kernels/byte_conv.inl"

namespace zem {
namespace {

struct Dots8 : Bytes8 {
  // Hides the value in Bytes8, so it counts only where a template is given Dots8 itself.
  static constexpr bool kDot = true;
  static constexpr int kPixels = 6;
  static constexpr int kPlanePixels = 4, kPlanePanels = 3;  // of an int8 tile

  // sum + the four products of a lane.
  ZEM_ALWAYS_INLINE static Ints Dot(Ints sum, Ints unsigned_bytes, Ints signed_bytes) {
    return Ints(
        _mm256_dpbusd_avx_epi32(__m256i(sum), __m256i(unsigned_bytes), __m256i(signed_bytes)));
  }
  ZEM_ALWAYS_INLINE static Ints DotInPairs(Ints sum, Ints unsigned_bytes, Ints signed_bytes) {
    // Each pair is clamped to 16 bits before the two of a lane are added.
    const __m256i pairs = _mm256_maddubs_epi16(__m256i(unsigned_bytes), __m256i(signed_bytes));
    return Ints(_mm256_dpwssd_avx_epi32(__m256i(sum), pairs, _mm256_set1_epi16(1)));
  }
};

}  // namespace

constinit const ByteConvKernels ByteConvKernels::kVnni = kWithDots<Dots8>;

}  // namespace zem
