#include "layers/avx/kernels/byte_conv.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/byte_conv.inl"

namespace zem {
namespace {

// In place of dot products. Pairs of bytes could saturate, so they go through 16-bit numbers.
struct Words8 : Bytes8 {
  static constexpr int kPlanePixels = 4, kPlanePanels = 2;  // of an int8 tile

  ZEM_ALWAYS_INLINE static Ints Dot(Ints sum, Ints unsigned_bytes, Ints signed_bytes) {
    const __m256i x = __m256i(unsigned_bytes), w = __m256i(signed_bytes);
    sum = DotWords(sum, Ints(_mm256_and_si256(x, _mm256_set1_epi16(255))),
                   Ints(_mm256_srai_epi16(_mm256_slli_epi16(w, 8), 8)));
    return DotWords(sum, Ints(_mm256_srli_epi16(x, 8)), Ints(_mm256_srai_epi16(w, 8)));
  }
};

}  // namespace

constinit const ByteConvKernels ByteConvKernels::kAvx2 = {
    Bytes8::kLanes, true, Pixels<Bytes8>, Depthwise<Bytes8>, Bytes8::Join, Planes<Words8>};

}  // namespace zem
