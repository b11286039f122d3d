/*
 * Builds the steps on 8-bit codes for 512-bit vectors from the shared templates, which Steps16
 * gives its permutes, gathers and table look-up.
 */
#include "layers/avx/kernels/code_steps.h"
#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/quantize.h"

#pragma GCC target("avx2,fma,avx512f,avx512bw,avx512vbmi")

#include "layers/avx/kernels/bytes16.h"
#include "layers/avx/kernels/code_steps.inl"

namespace zem {
namespace {

struct Steps16 : Bytes16 {
  ZEM_ALWAYS_INLINE static Floats Pick(Floats values, Ints at) {
    return _mm512_permutexvar_ps(__m512i(at), values);
  }
  ZEM_ALWAYS_INLINE static Ints GatherWords(const int8_t* from, Ints at) {
    return Ints(_mm512_i32gather_epi32(__m512i(at), from, 1));
  }

  class Table {
   public:
    explicit Table(const int8_t* codes) {
      for (int i = 0; i < 4; ++i) quarters_[i] = __m512i(Load(codes + 64 * i));
    }

    ZEM_ALWAYS_INLINE Bytes operator()(Bytes codes) const {
      // The permutes see only the low seven bits of a code, so both halves of the table are looked
      // up and the sign picks one. Code -56 is byte 200: its low bits are 72, entry 8 of
      // quarters_[3], which holds bytes 192 to 255.
      return _mm512_mask_blend_epi8(_mm512_movepi8_mask(codes),
                                    _mm512_permutex2var_epi8(quarters_[0], codes, quarters_[1]),
                                    _mm512_permutex2var_epi8(quarters_[2], codes, quarters_[3]));
    }

   private:
    Bytes quarters_[4];
  };
};

}  // namespace

constinit const CodeStepKernels CodeStepKernels::kAvx512 = CodeSteps<Steps16>::kKernels;

}  // namespace zem
