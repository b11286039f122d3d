/*
 * Wraps SSE operations on four floats in static functions, so that kernel templates can take the
 * vector type as a parameter. kFused decides at compile time whether a multiply-add rounds once or
 * after each of its two steps, which can change the last bits of a result.
 */
#pragma once

// Included as vector8.h is. Not fused, it needs no region.
namespace zem {
namespace {

// One pixel of 4 channels: what the blocked kernels need of Vector8.
template <bool kFused>
struct Vector4 {
  using V = __m128;
  using Ints = int32_t __attribute__((vector_size(16)));
  static constexpr int kLanes = 4;

  ZEM_ALWAYS_INLINE static V Load(const float* p) { return _mm_loadu_ps(p); }
  ZEM_ALWAYS_INLINE static void Store(float* p, V v) { _mm_storeu_ps(p, v); }
  ZEM_ALWAYS_INLINE static V Set(float x) { return _mm_set1_ps(x); }
  // If either operand is a NaN, the result is b, in Min too. A limit passed as b therefore
  // replaces a NaN, and swapping the operands would let it through.
  ZEM_ALWAYS_INLINE static V Max(V a, V b) { return _mm_max_ps(a, b); }
  ZEM_ALWAYS_INLINE static V Min(V a, V b) { return _mm_min_ps(a, b); }
  // Follows the current rounding mode, by default to the even neighbour: 2.5 becomes 2 and 3.5
  // becomes 4. A NaN or a value out of range becomes the smallest int32_t.
  ZEM_ALWAYS_INLINE static Ints RoundToInts(V v) { return Ints(_mm_cvtps_epi32(v)); }
  ZEM_ALWAYS_INLINE static V Add(V a, V b) { return a + b; }
  ZEM_ALWAYS_INLINE static V Sub(V a, V b) { return a - b; }
  ZEM_ALWAYS_INLINE static V Mul(V a, V b) { return a * b; }
  ZEM_ALWAYS_INLINE static V MulAdd(V a, V b, V c) {
    if constexpr (kFused) return _mm_fmadd_ps(a, b, c);
    return c + a * b;
  }
  // The product is subtracted from c, not c from the product.
  ZEM_ALWAYS_INLINE static V MulSub(V a, V b, V c) {
    if constexpr (kFused) return _mm_fnmadd_ps(a, b, c);
    return c - a * b;
  }
  // Interleaves the lower halves to a0 b0 a1 b1; UnpackHigh gives a2 b2 a3 b3.
  ZEM_ALWAYS_INLINE static V UnpackLow(V a, V b) { return _mm_unpacklo_ps(a, b); }
  ZEM_ALWAYS_INLINE static V UnpackHigh(V a, V b) { return _mm_unpackhi_ps(a, b); }
  // Lanes 0 and 1 of the result come from a, lanes 2 and 3 from b, each picked by two bits of
  // kSelect from the lowest up.
  template <int kSelect>
  ZEM_ALWAYS_INLINE static V Shuffle(V a, V b) {
    return _mm_shuffle_ps(a, b, kSelect);
  }
};

}  // namespace
}  // namespace zem
