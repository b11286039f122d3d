#include "tests/vector_math_rows.h"

#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/vector_math.h"

namespace zem::test {

// Reads and writes exactly 8 floats, at any alignment. The input is loaded first, so out may be
// the same array as in.
void Apply8(VectorFunction function, const float* in, float* out) {
  const __m256 x = _mm256_loadu_ps(in);
  switch (function) {
    case VectorFunction::kExp:
      return _mm256_storeu_ps(out, Exp8AVX(x));
    case VectorFunction::kExpFused:
      return _mm256_storeu_ps(out, Exp8FMA(x));
    case VectorFunction::kLog:
      return _mm256_storeu_ps(out, Log8AVX(x));
    case VectorFunction::kAtan:
      return _mm256_storeu_ps(out, Atan8AVX(x));
    case VectorFunction::kSin:
      return _mm256_storeu_ps(out, Sin8AVX(x));
    case VectorFunction::kCos:
      return _mm256_storeu_ps(out, Cos8AVX(x));
    case VectorFunction::kReciprocal:
      return _mm256_storeu_ps(out, Reciprocal8AVX(x));
  }
}

float Sum8(const float* lanes) { return HorizontalSum8(_mm256_loadu_ps(lanes)); }

int32_t Sum8(const int32_t* lanes) {
  return HorizontalSum8Int32(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(lanes)));
}

}  // namespace zem::test
