/*
 * Turns spectra into logarithmic levels and logits into exponentials, 8 results at a time.
 * Exponentials reads the logits twice, because the largest must be known before the first result.
 */
#include "layers/avx/kernels/audio.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/vector_math.h"

namespace zem {
namespace {

// Bin k is the pair at 2k - 1. The first bin and the last of an even count have one half only: the
// other lies outside and loads as 0.
template <class I>
void Levels(const float* spectrum, int count, float* levels) {
  for (int k = 0; k <= count / 2; k += 8) {
    const __m256 low = I::LoadWithin(spectrum, 2 * k - 1, count);
    const __m256 high = I::LoadWithin(spectrum, 2 * k + 7, count);
    // The horizontal add works within 128-bit halves, which leaves the bins out of sequence until
    // InOrder.
    const __m256 power = I::InOrder(_mm256_hadd_ps(low * low, high * high));
    // Adding 1 keeps the logarithm above 0: an empty bin gives about 0.0063.
    const __m256 lifted = I::Sqrt(power + 1e-5f) + 1.0f;
    I::Store(levels + k, Log<I>(lifted * lifted));
  }
}

template <class I>
float Exponentials(const float* logits, int count, float* out) {
  __m256 most = I::Set(-FLT_MAX);
  for (int x = 0; x < count; x += 8)
    most = I::Max(I::LoadWithin(logits, x, count, I::Set(-FLT_MAX)), most);
  float largest = most[0];
  for (int i = 1; i < 8; ++i) largest = most[i] > largest ? most[i] : largest;
  __m256 sum = I::Set(0);
  for (int x = 0; x < count; x += 8) {
    const __m256i within = I::Within(x, count);
    // No exponent is above 0, so no result exceeds about 1 or overflows.
    const __m256 e = Exp<I>(I::LoadWithin(logits, x, count) - largest);
    _mm256_maskstore_ps(out + x, within, e);
    // Lanes past the end loaded as 0 and hold exp(-largest), which must not reach the sum.
    sum += _mm256_and_ps(e, _mm256_castsi256_ps(within));
  }
  return HorizontalSum8(sum);
}

}  // namespace

constinit const AudioKernels AudioKernels::kAvx = {Levels<Vector8<false>>,
                                                   Exponentials<Vector8<false>>};
constinit const AudioKernels AudioKernels::kFma = {Levels<Vector8<true>>,
                                                   Exponentials<Vector8<true>>};

}  // namespace zem
