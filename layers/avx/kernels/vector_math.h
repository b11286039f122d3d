#pragma once

#include "layers/avx/kernels/vector8.h"

// Functions of every lane, without branches or tables. A NaN stays a NaN. Included inside a region.
namespace zem {
namespace {

template <class I, typename... Lower>
ZEM_ALWAYS_INLINE typename I::V Polynomial(typename I::V x, float highest, Lower... lower) {
  typename I::V sum = I::Set(highest);
  ((sum = I::MulAdd(sum, x, I::Set(lower))), ...);
  return sum;
}

template <class I>
ZEM_ALWAYS_INLINE typename I::V Abs(typename I::V x) {
  return typename I::V(typename I::Ints(x) & INT32_MAX);
}

// x, negated in the lanes in which `sign` has its highest bit.
template <class I>
ZEM_ALWAYS_INLINE typename I::V FlipSign(typename I::V x, typename I::Ints sign) {
  return typename I::V(typename I::Ints(x) ^ (sign & INT32_MIN));
}

// ln 2 in two parts. The first has so few bits that its product with an exponent is exact.
constexpr float kLn2High = 0.693359375f, kLn2Low = -2.12194440e-4f;

// The two halves of Exp, for loops that run faster with one at a time: exp(x) = exp(rest) * scale.
// For x up to 88.38.
template <class I>
ZEM_ALWAYS_INLINE void ReduceForExp(typename I::V x, typename I::V& rest, typename I::V& scale) {
  using V = typename I::V;
  const V v = I::Max(I::Set(-88.37626f), x);
  const typename I::Ints exponent = I::RoundToInts(v * 1.442695f);
  const V n = __builtin_convertvector(exponent, V);
  rest = I::MulSub(n, I::Set(kLn2Low), I::MulSub(n, I::Set(kLn2High), v));
  scale = V((exponent + 127) << 23);
}

template <class I>
ZEM_ALWAYS_INLINE typename I::V ExpOfReduced(typename I::V rest, typename I::V scale) {
  const typename I::V p = Polynomial<I>(rest, 0.00019875691f, 0.0013981999f, 0.008333452f,
                                        0.041665796f, 0.16666666f, 0.5f);
  return (I::MulAdd(p, rest * rest, rest) + 1.0f) * scale;
}

// Never infinity: 2.4e38 from 88.38 on, and 0 below -87.68.
template <class I>
ZEM_ALWAYS_INLINE typename I::V Exp(typename I::V x) {
  typename I::V rest, scale;
  ReduceForExp<I>(I::Min(I::Set(88.37626f), x), rest, scale);
  return ExpOfReduced<I>(rest, scale);
}

// Minus infinity of 0, NaN below. Subnormal numbers count as the smallest normal one.
template <class I>
ZEM_ALWAYS_INLINE typename I::V Log(typename I::V x) {
  using V = typename I::V;
  using Ints = typename I::Ints;
  const Ints bits = Ints(I::Max(x, I::Set(1.1754944e-38f)));
  const V m = V((bits & 0x007fffff) | 0x3f000000);  // from 0.5 to 1
  const V exponent = __builtin_convertvector((bits >> 23) - 126, V);
  const V e = m < 0.70710677f ? exponent - 1.0f : exponent;
  const V f = m < 0.70710677f ? (m - 1.0f) + m : m - 1.0f;
  const V z = f * f;
  const V p = Polynomial<I>(f, 0.070376836f, -0.1151461f, 0.116769984f, -0.12420141f, 0.14249323f,
                            -0.16668057f, 0.20000714f, -0.24999994f, 0.3333333f);
  const V q = I::MulSub(I::Set(0.5f), z, I::MulAdd(e, I::Set(kLn2Low), p * f * z));
  const V finite = I::MulAdd(e, I::Set(kLn2High), q + f);
  const V of_positive = x < __builtin_inff() ? finite : x;
  const V of_others = x == 0.0f ? I::Set(-__builtin_inff()) : I::Set(__builtin_nanf(""));
  return x > 0.0f ? of_positive : of_others;
}

template <class I>
ZEM_ALWAYS_INLINE typename I::V Atan(typename I::V x) {
  using V = typename I::V;
  const V a = Abs<I>(x);
  const V t = a > 1.0f ? 1.0f / a : a;
  const V z = t * t;
  const V p = Polynomial<I>(z, 0.002823639f, -0.015956903f, 0.04250499f, -0.07489009f, 0.10634793f,
                            -0.14202736f, 0.19992696f, -0.33333102f);
  const V small = I::MulAdd(p * z, t, t);
  const V r = a > 1.0f ? 1.5707964f - small : small;
  return x < 0.0f ? -r : r;
}

// The sine of a + eighths * pi / 4, for a of 0 or more. pi / 4 is taken off in three parts, which
// carries to about 50,000: callers give larger lanes to the library's function.
template <class I>
ZEM_ALWAYS_INLINE typename I::V SineFrom(typename I::V a, int eighths) {
  using V = typename I::V;
  using Ints = typename I::Ints;
  const Ints octant =
      (__builtin_convertvector(I::Min(a * 1.2732395f, I::Set(1e9f)), Ints) + 1) & ~1;
  const V y = __builtin_convertvector(octant, V);
  V w = I::MulSub(y, I::Set(0.78515625f), a);
  w = I::MulSub(y, I::Set(0.00024187565f), w);
  w = I::MulSub(y, I::Set(3.774895e-08f), w);
  const V z = w * w;
  const V even = Polynomial<I>(z, 2.4433157e-05f, -0.0013887316f, 0.041666646f) * z * z;
  const V cosine = I::MulSub(I::Set(0.5f), z, even) + 1.0f;
  const V sine = I::MulAdd(Polynomial<I>(z, -0.00019515296f, 0.008332161f, -0.16666655f) * z, w, w);
  const Ints turned = octant + eighths;
  return FlipSign<I>((turned & 2) == 0 ? sine : cosine, (turned & 4) != 0);
}

template <class I>
ZEM_ALWAYS_INLINE typename I::V Sin(typename I::V x) {
  return FlipSign<I>(SineFrom<I>(Abs<I>(x), 0), typename I::Ints(x));
}

template <class I>
ZEM_ALWAYS_INLINE typename I::V Cos(typename I::V x) {
  return SineFrom<I>(Abs<I>(x), 2);
}

// For code that is written for 8 lanes only.
ZEM_ALWAYS_INLINE __m256 Exp8AVX(__m256 x) { return Exp<Vector8<false>>(x); }
ZEM_ALWAYS_INLINE __m256 Exp8FMA(__m256 x) { return Exp<Vector8<true>>(x); }
ZEM_ALWAYS_INLINE __m256 Log8AVX(__m256 x) { return Log<Vector8<false>>(x); }
ZEM_ALWAYS_INLINE __m256 Atan8AVX(__m256 x) { return Atan<Vector8<false>>(x); }
ZEM_ALWAYS_INLINE __m256 Sin8AVX(__m256 x) { return Sin<Vector8<false>>(x); }
ZEM_ALWAYS_INLINE __m256 Cos8AVX(__m256 x) { return Cos<Vector8<false>>(x); }

// The processor's estimate, refined twice; NaN of 0 and of infinity. A true division is mostly
// faster.
ZEM_ALWAYS_INLINE __m256 Reciprocal8AVX(__m256 x) {
  const __m256 rough = _mm256_rcp_ps(x);
  const __m256 better = (2.0f - x * rough) * rough;
  return (2.0f - x * better) * better;
}

// Lane after lane, from the first.
ZEM_ALWAYS_INLINE float HorizontalSum8(__m256 v) {
  return v[0] + v[1] + v[2] + v[3] + v[4] + v[5] + v[6] + v[7];
}

// Modulo 2^32.
ZEM_ALWAYS_INLINE int32_t HorizontalSum8Int32(__m256i v) {
  __m128i sums = _mm_add_epi32(_mm256_castsi256_si128(v), _mm256_extracti128_si256(v, 1));
  sums = _mm_add_epi32(sums, _mm_shuffle_epi32(sums, _MM_SHUFFLE(1, 0, 3, 2)));
  return _mm_cvtsi128_si32(_mm_add_epi32(sums, _mm_shuffle_epi32(sums, _MM_SHUFFLE(2, 3, 0, 1))));
}

}  // namespace
}  // namespace zem
