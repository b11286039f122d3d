/*
 * Gives the shared loops of linear_tiles.h their two kinds of matrix: float weights with an
 * optional bias, and int8 codes that become floats as they are loaded and meet their factor only
 * after the sum. The loops call Load for eight weights at a time and Finish for four sums at a
 * time. Both kinds are built over both variants of Vector8, and the tables at the end publish
 * them.
 */
#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/linear.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/linear_tiles.h"

namespace zem {
namespace {

// A plain load of four would pass the end when `first` is 4 and `count` 6. `first` may even lie
// behind `count`: a lone row is summed for eight outputs at once, so a matrix with three is also
// asked for those from 4 on.
ZEM_ALWAYS_INLINE __m128 LoadFour(const float* numbers, int first, int count) {
  if (first + 4 <= count) return _mm_loadu_ps(numbers + first);
  return _mm256_castps256_ps128(Vector8<false>::LoadWithin(numbers, first, count));
}

struct FloatMatrix {
  const float* weights;
  const float* bias;
  int64_t inputs;
  int outputs;

  ZEM_ALWAYS_INLINE __m256 Load(int output, int64_t k) const {
    return _mm256_loadu_ps(weights + output * inputs + k);
  }
  ZEM_ALWAYS_INLINE __m128 Finish(__m128 sums, int first) const {
    return bias ? sums + LoadFour(bias, first, outputs) : sums;
  }
};

template <class I>
void Floats(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const float* weights,
            const float* bias) {
  LinearRows<I>(FloatMatrix{weights, bias, in.w, out.w}, in, out);
}

struct CodeRows {
  const int8_t* codes;
  const float* factors;
  const float* bias;
  int64_t inputs;
  int outputs;

  ZEM_ALWAYS_INLINE __m256 Load(int output, int64_t k) const {
    return Vector8<false>::LoadCodes(codes + output * inputs + k);
  }
  ZEM_ALWAYS_INLINE __m128 Finish(__m128 sums, int first) const {
    // A factor is common to its whole output row, so one multiplication after the sum replaces one
    // for each weight.
    return sums * LoadFour(factors, first, outputs) + LoadFour(bias, first, outputs);
  }
};

template <class I>
void Int8Weights(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const int8_t* codes,
                 const float* factors, const float* bias) {
  LinearRows<I>(CodeRows{codes, factors, bias, in.w, out.w}, in, out);
}

}  // namespace

constinit const LinearKernels LinearKernels::kAvx = {Floats<Vector8<false>>,
                                                     Int8Weights<Vector8<false>>};
constinit const LinearKernels LinearKernels::kFma = {Floats<Vector8<true>>,
                                                     Int8Weights<Vector8<true>>};

}  // namespace zem
