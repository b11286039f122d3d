#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/linear.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/linear_tiles.h"

namespace zem {
namespace {

struct FloatMatrix {
  const float* weights;
  const float* bias;
  int64_t inputs;
  int outputs;

  ZEM_ALWAYS_INLINE __m256 Load(int output, int64_t k) const {
    return _mm256_loadu_ps(weights + output * inputs + k);
  }
  ZEM_ALWAYS_INLINE __m128 Finish(__m128 sums, int first) const {
    if (!bias) return sums;
    if (first + 4 <= outputs) return sums + _mm_loadu_ps(bias + first);
    return sums + _mm256_castps256_ps128(Vector8<false>::LoadWithin(bias, first, outputs));
  }
};

template <class I>
void Floats(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const float* weights,
            const float* bias) {
  LinearRows<I>(FloatMatrix{weights, bias, in.w, out.w}, in, out);
}

}  // namespace

constinit const LinearKernels LinearKernels::kAvx = {Floats<Vector8<false>>};
constinit const LinearKernels LinearKernels::kFma = {Floats<Vector8<true>>};

}  // namespace zem
