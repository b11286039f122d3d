#include "layers/avx/kernels/code_steps.h"
#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/quantize.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/code_steps.inl"

namespace zem {
namespace {

struct Steps8 : Bytes8 {
  ZEM_ALWAYS_INLINE static Floats Pick(Floats values, Ints at) {
    return _mm256_permutevar8x32_ps(values, __m256i(at));
  }
  ZEM_ALWAYS_INLINE static Ints GatherWords(const int8_t* from, Ints at) {
    return Ints(_mm256_i32gather_epi32(reinterpret_cast<const int*>(from), __m256i(at), 1));
  }

  // A shuffle looks up 16 codes, and gives 0 for negative places. So what the table changes from
  // one 16 to the next is added wherever a code lies beyond, first for codes from 0 on, then from
  // -128 on.
  class Table {
   public:
    explicit Table(const int8_t* codes) {
      const auto* const rows = reinterpret_cast<const __m128i*>(codes);
      for (int i = 0; i < 16; ++i) {
        __m128i change = _mm_loadu_si128(rows + i);
        if (i % 8 > 0) change = _mm_xor_si128(change, _mm_loadu_si128(rows + i - 1));
        changes_[i] = _mm256_broadcastsi128_si256(change);
      }
    }

    ZEM_ALWAYS_INLINE Bytes operator()(Bytes codes) const {
      Bytes mapped = {};
#pragma GCC unroll 2
      for (int half = 0; half < 2; ++half) {
        Bytes places = half ? _mm256_xor_si256(codes, _mm256_set1_epi8(-128)) : codes;
#pragma GCC unroll 8
        for (int k = 0; k < 8; ++k) {
          mapped = _mm256_xor_si256(mapped, _mm256_shuffle_epi8(changes_[8 * half + k], places));
          places = _mm256_subs_epi8(places, _mm256_set1_epi8(16));
        }
      }
      return mapped;
    }

   private:
    Bytes changes_[16];
  };
};

}  // namespace

constinit const CodeStepKernels CodeStepKernels::kAvx2 = CodeSteps<Steps8>::kKernels;

}  // namespace zem
