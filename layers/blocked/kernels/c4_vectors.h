#pragma once

#include "layers/avx/kernels/transpose4.h"
#include "layers/blocked/kernels/vector4.h"

// A vector as one or two C4 vectors. Included inside a region.
namespace zem {
namespace {

template <class I>
struct OnePixel;
template <template <bool> class Vector, bool kFused>
struct OnePixel<Vector<kFused>> : Vector4<kFused> {};

template <class I>
ZEM_ALWAYS_INLINE typename I::V LoadPixels(const float* first, const float* second) {
  if constexpr (I::kLanes == 4) {
    return I::Load(first);
  } else {
    return _mm256_loadu2_m128(second, first);
  }
}

template <class I>
ZEM_ALWAYS_INLINE void StorePixels(float* first, float* second, typename I::V v) {
  if constexpr (I::kLanes == 4) {
    I::Store(first, v);
  } else {
    _mm256_storeu2_m128(second, first, v);
  }
}

template <class I>
ZEM_ALWAYS_INLINE typename I::V RepeatPixel(const float* pixel) {
  if constexpr (I::kLanes == 4) {
    return I::Load(pixel);
  } else {
    return _mm256_broadcast_ps(reinterpret_cast<const __m128*>(pixel));
  }
}

// work(vector type, offset in floats) over `count` pixels; an odd last one has a type of its own.
template <class I, class Work>
ZEM_ALWAYS_INLINE void ForPixels(size_t count, Work work) {
  size_t at = 0;
#pragma GCC unroll 2
  for (; at + I::kLanes <= 4 * count; at += I::kLanes) work(I(), at);
  if (I::kLanes > 4 && at < 4 * count) work(OnePixel<I>(), at);
}

}  // namespace
}  // namespace zem
