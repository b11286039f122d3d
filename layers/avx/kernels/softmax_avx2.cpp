#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/softmax.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/softmax.inl"

namespace zem {
namespace {

// 8 lanes for rows without padding. Not fused, so that AVX2 is all it asks of the processor.
struct Unpadded8 : Vector8<false> {
  ZEM_ALWAYS_INLINE static V Load(const float* p, int left) {
    return left >= kLanes ? _mm256_loadu_ps(p) : LoadWithin(p, 0, left);
  }
  ZEM_ALWAYS_INLINE static void Store(float* p, V v, int left) {
    if (left >= kLanes) return _mm256_storeu_ps(p, v);
    _mm256_maskstore_ps(p, Within(0, left), v);
  }
};

}  // namespace

constinit const SoftmaxKernels SoftmaxKernels::kAvx = Softmax<Vector8<false>>::kKernels;
constinit const SoftmaxKernels SoftmaxKernels::kFma = Softmax<Vector8<true>>::kKernels;

void SoftmaxChannelsAVX2(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
  Softmax<Unpadded8>::Run<false>(in, out, {0, out.h});
}

}  // namespace zem
