#pragma once

#include <emmintrin.h>

#include "zem/core/zembuff_proxy.h"

namespace zem {

// The Register of pair_sums.h that every x86-64 processor has.
struct Sse2Pairs {
  static constexpr int kLanes = 4;
  typedef int Sums [[gnu::vector_size(16)]];

  ZEM_ALWAYS_INLINE static Sums Dot(Sums a, Sums b) {
    return Sums(_mm_madd_epi16(__m128i(a), __m128i(b)));
  }
  ZEM_ALWAYS_INLINE static Sums Add(Sums a, Sums b) {
    return Sums(_mm_add_epi32(__m128i(a), __m128i(b)));
  }
};

}  // namespace zem
