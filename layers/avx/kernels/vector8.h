#pragma once

// The vector type that kernels are templates over. Included inside a region that allows AVX2 and
// FMA, behind intrinsics.h. The namespace has no name, so that no other file
// can be handed this one's code.
namespace zem {
namespace {

// V and Ints know C++'s operators, comparisons and ?: lane by lane. `left` says how many floats a
// row still has from p on; rows are padded to 8, so only 16 lanes mind it.
template <bool kFused>
struct Vector8 {
  using V = __m256;
  using Ints = int32_t __attribute__((vector_size(32)));
  static constexpr int kLanes = 8;
  static constexpr int kOutputs = 4, kVectors = 3;  // sums of products: 12 of the 16 registers

  ZEM_ALWAYS_INLINE static V Load(const float* p) { return _mm256_loadu_ps(p); }
  ZEM_ALWAYS_INLINE static V Load(const float* p, int64_t /*left*/) { return Load(p); }
  ZEM_ALWAYS_INLINE static V LoadCodes(const int8_t* p) {
    return _mm256_cvtepi32_ps(_mm256_cvtepi8_epi32(_mm_loadu_si64(p)));
  }
  // Columns x to x + 7 of a row of `width`; 0 outside.
  ZEM_ALWAYS_INLINE static V LoadWithin(const float* row, int x, int width) {
    return _mm256_maskload_ps(row + x, Within(x, width));
  }
  // The same with `outside` there.
  ZEM_ALWAYS_INLINE static V LoadWithin(const float* row, int x, int width, V outside) {
    return _mm256_blendv_ps(outside, LoadWithin(row, x, width),
                            _mm256_castsi256_ps(Within(x, width)));
  }
  ZEM_ALWAYS_INLINE static __m256i Within(int x, int width) {
    const __m256i at =
        _mm256_add_epi32(_mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7), _mm256_set1_epi32(x));
    return _mm256_and_si256(_mm256_cmpgt_epi32(at, _mm256_set1_epi32(-1)),
                            _mm256_cmpgt_epi32(_mm256_set1_epi32(width), at));
  }
  ZEM_ALWAYS_INLINE static void Store(float* p, V v) { _mm256_storeu_ps(p, v); }
  ZEM_ALWAYS_INLINE static void Store(float* p, V v, int64_t /*left*/) { Store(p, v); }
  // The same where nothing may be left.
  ZEM_ALWAYS_INLINE static void StoreFirst(float* p, V v, int64_t count) {
    if (count > 0) Store(p, v);
  }
  ZEM_ALWAYS_INLINE static V Set(float x) { return _mm256_set1_ps(x); }
  // Both give b where a lane of either is NaN.
  ZEM_ALWAYS_INLINE static V Max(V a, V b) { return _mm256_max_ps(a, b); }
  ZEM_ALWAYS_INLINE static V Min(V a, V b) { return _mm256_min_ps(a, b); }
  ZEM_ALWAYS_INLINE static V Sqrt(V v) { return _mm256_sqrt_ps(v); }
  ZEM_ALWAYS_INLINE static Ints RoundToInts(V v) { return Ints(_mm256_cvtps_epi32(v)); }
  ZEM_ALWAYS_INLINE static V Add(V a, V b) { return _mm256_add_ps(a, b); }
  ZEM_ALWAYS_INLINE static V Sub(V a, V b) { return _mm256_sub_ps(a, b); }
  ZEM_ALWAYS_INLINE static V Mul(V a, V b) { return _mm256_mul_ps(a, b); }
  ZEM_ALWAYS_INLINE static V MulAdd(V a, V b, V c) {
    if constexpr (kFused)
      return _mm256_fmadd_ps(a, b, c);
    else
      return Add(c, Mul(a, b));
  }
  // c - a * b
  ZEM_ALWAYS_INLINE static V MulSub(V a, V b, V c) {
    if constexpr (kFused)
      return _mm256_fnmadd_ps(a, b, c);
    else
      return Sub(c, Mul(a, b));
  }
  // Every other column of two neighbouring vectors.
  ZEM_ALWAYS_INLINE static V Even(V a, V b) { return InOrder(_mm256_shuffle_ps(a, b, 0x88)); }
  ZEM_ALWAYS_INLINE static V Odd(V a, V b) { return InOrder(_mm256_shuffle_ps(a, b, 0xdd)); }
  ZEM_ALWAYS_INLINE static V InOrder(V v) {
    return _mm256_castpd_ps(_mm256_permute4x64_pd(_mm256_castps_pd(v), 0xd8));
  }
  // The last column of one vector before the first 7 of the next, and the other way round.
  ZEM_ALWAYS_INLINE static V OneBack(V before, V here) {
    return Shifted<12>(HighLow(before, here), here);
  }
  ZEM_ALWAYS_INLINE static V OneOn(V here, V next) { return Shifted<4>(here, HighLow(here, next)); }
  ZEM_ALWAYS_INLINE static V HighLow(V a, V b) { return _mm256_permute2f128_ps(a, b, 0x21); }
  template <int kBytes>
  ZEM_ALWAYS_INLINE static V Shifted(V a, V b) {
    return _mm256_castsi256_ps(
        _mm256_alignr_epi8(_mm256_castps_si256(b), _mm256_castps_si256(a), kBytes));
  }
  // Eights: 16 lanes hold two of them side by side.
  ZEM_ALWAYS_INLINE static V Join(__m256 first, __m256) { return first; }
  ZEM_ALWAYS_INLINE static V Repeat(__m256 eight) { return eight; }
  ZEM_ALWAYS_INLINE static __m256 Eight(V v, int) { return v; }
  ZEM_ALWAYS_INLINE static V UnpackLow(V a, V b) { return _mm256_unpacklo_ps(a, b); }
  ZEM_ALWAYS_INLINE static V UnpackHigh(V a, V b) { return _mm256_unpackhi_ps(a, b); }
  template <int kSelect>
  ZEM_ALWAYS_INLINE static V Shuffle(V a, V b) {
    return _mm256_shuffle_ps(a, b, kSelect);
  }
  ZEM_ALWAYS_INLINE static V LowQuarters(V a, V b) { return _mm256_permute2f128_ps(a, b, 0x20); }
  ZEM_ALWAYS_INLINE static V HighQuarters(V a, V b) { return _mm256_permute2f128_ps(a, b, 0x31); }
};

}  // namespace
}  // namespace zem
