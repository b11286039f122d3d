/*
 * Turns a short convolution into products at T points: kernel and inputs are each brought there,
 * multiplied, and the outputs gathered from the products. The kernel functions, IntoTile and
 * OutOfTile must therefore agree on the order of the points. With K weights, T inputs give M = T -
 * K + 1 outputs. KernelsIntoTile covers both axes itself; IntoTile and OutOfTile take one, and
 * Transpose swaps the axes of eight rows.
 */
#pragma once

#include "layers/avx/kernels/vector8.h"

// The tile filter's transforms, along one axis. T values go in; the points are 0, 1, -1, from T = 6
// on also 2 and -2, for T = 8 also 1/2 and -1/2, and infinity.
namespace zem {
namespace {

// Infinity comes last and has no entry, so the arrays hold T - 1 values. The factors go into the
// weights, which spares the other two transforms these fractions.
template <int T>
struct TilePoints;
template <>
struct TilePoints<4> {
  static constexpr double at[] = {0, 1, -1};
  static constexpr double factor[] = {1, 0.5, 0.5};
};
template <>
struct TilePoints<6> {
  static constexpr double at[] = {0, 1, -1, 2, -2};
  static constexpr double factor[] = {0.25, -1. / 6, -1. / 6, 1. / 24, 1. / 24};
};
template <>
struct TilePoints<8> {
  static constexpr double at[] = {0, 1, -1, 2, -2, 0.5, -0.5};
  static constexpr double factor[] = {1, -2. / 9, -2. / 9, 1. / 90, 1. / 90, 32. / 45, 32. / 45};
};

// What the i-th point makes of a kernel of K elements that lie `step` apart.
template <int T, int K, class Number>
double KernelAt(int i, const Number* kernel, int step) {
  // At infinity only the highest coefficient counts; this index would also lie past the arrays.
  if (i == T - 1) return kernel[(K - 1) * step];
  double sum = 0;
  // Horner's rule from the last element down: for T = 6, i = 3 and a kernel 1, 2, 3 the sum goes
  // 3, 8, 17, and the result is 17/24.
  for (int k = K - 1; k >= 0; --k) sum = sum * TilePoints<T>::at[i] + kernel[k * step];
  return sum * TilePoints<T>::factor[i];
}

// The same for eight kernels in floats. Never fused: every vector type gets the same weights.
template <int T, int K>
ZEM_ALWAYS_INLINE __m256 KernelsAt(int i, const __m256* kernels, int step) {
  __m256 sum = kernels[(K - 1) * step];
  if (i == T - 1) return sum;
#pragma GCC unroll 8
  for (int k = K - 2; k >= 0; --k)
    sum = sum * static_cast<float>(TilePoints<T>::at[i]) + kernels[k * step];
  return sum * static_cast<float>(TilePoints<T>::factor[i]);
}

// Along both axes; kernels and points lie row after row.
template <int T, int K>
void KernelsIntoTile(const __m256 (&kernels)[K * K], __m256 (&points)[T * T]) {
#pragma GCC unroll 8
  for (int i = 0; i < T; ++i) {
    __m256 row[K];
#pragma GCC unroll 8
    // A step of K walks down column x and reduces it to its value at vertical point i. The
    // remaining row then goes to the horizontal points, so i counts rows of `points`.
    for (int x = 0; x < K; ++x) row[x] = KernelsAt<T, K>(i, kernels + x, K);
#pragma GCC unroll 8
    for (int q = 0; q < T; ++q) points[i * T + q] = KernelsAt<T, K>(q, row, 1);
  }
}

template <class I>
ZEM_ALWAYS_INLINE void IntoTile(typename I::V (&x)[4]) {
  using V = typename I::V;
  // Inputs 1, 2, 3, 4 become -2, 5, 1, 2. A kernel 1, 0, 0 becomes 1, 0.5, 0.5, 0, and OutOfTile
  // turns the products -2, 2.5, 0.5, 0 into 1 and 2.
  const V first = I::Sub(x[0], x[2]), last = I::Sub(x[3], x[1]);
  const V sum = I::Add(x[1], x[2]), difference = I::Sub(x[2], x[1]);
  x[0] = first;
  x[1] = sum;
  x[2] = difference;
  x[3] = last;
}

template <class I>
ZEM_ALWAYS_INLINE void IntoTile(typename I::V (&x)[6]) {
  using V = typename I::V;
  const V first = I::MulAdd(I::Set(4), x[0], I::MulSub(I::Set(5), x[2], x[4]));
  const V last = I::MulAdd(I::Set(4), x[1], I::MulSub(I::Set(5), x[3], x[5]));
  // Points of opposite sign share an even and an odd part: p and q serve 1 and -1, r and t serve 2
  // and -2.
  const V p = I::MulSub(I::Set(4), x[2], x[4]), q = I::MulSub(I::Set(4), x[1], x[3]);
  const V r = I::Sub(x[4], x[2]), t = I::Mul(I::Set(2), I::Sub(x[3], x[1]));
  x[0] = first;
  x[1] = I::Add(p, q);
  x[2] = I::Sub(p, q);
  x[3] = I::Add(r, t);
  x[4] = I::Sub(r, t);
  x[5] = last;
}

template <class I>
ZEM_ALWAYS_INLINE void IntoTile(typename I::V (&x)[8]) {
  using V = typename I::V;
  const V first = I::MulAdd(I::Set(5.25f), I::Sub(x[4], x[2]), I::Sub(x[0], x[6]));
  const V last = I::MulAdd(I::Set(5.25f), I::Sub(x[3], x[5]), I::Sub(x[7], x[1]));
  // One pair each for 1, 2 and 1/2 with their negatives. Eight ones cancel at every point but 1,
  // where 2 * (2 - 4.25) = -4.5; the factor -2/9 in the weights makes that 1 again.
  const V even1 = I::MulSub(I::Set(4.25f), x[4], I::Add(x[2], x[6]));
  const V odd1 = I::MulSub(I::Set(4.25f), x[3], I::Add(x[1], x[5]));
  const V even2 = I::MulAdd(I::Set(.25f), x[2], I::MulSub(I::Set(1.25f), x[4], x[6]));
  const V odd2 =
      I::MulAdd(I::Set(.5f), x[1], I::MulSub(I::Set(2.5f), x[3], I::Mul(I::Set(2), x[5])));
  const V even3 = I::MulAdd(I::Set(4), x[2], I::MulSub(I::Set(5), x[4], x[6]));
  const V odd3 =
      I::MulAdd(I::Set(2), x[1], I::MulSub(I::Set(2.5f), x[3], I::Mul(I::Set(.5f), x[5])));
  x[0] = first;
  x[1] = I::Add(even1, odd1);
  x[2] = I::Sub(even1, odd1);
  x[3] = I::Add(even2, odd2);
  x[4] = I::Sub(even2, odd2);
  x[5] = I::Add(even3, odd3);
  x[6] = I::Sub(even3, odd3);
  x[7] = last;
}

// M outputs from the products at the points.
template <class I>
ZEM_ALWAYS_INLINE void OutOfTile(const typename I::V (&x)[4], typename I::V (&y)[2]) {
  y[0] = I::Add(x[0], I::Add(x[1], x[2]));
  y[1] = I::Add(x[3], I::Sub(x[1], x[2]));
}

template <class I, int M>
ZEM_ALWAYS_INLINE void OutOfTile(const typename I::V (&x)[6], typename I::V (&y)[M]) {
  using V = typename I::V;
  // Output m weighs each product by the m-th power of its point, so even outputs need sums of
  // opposite points and odd ones differences.
  const V s1 = I::Add(x[1], x[2]), d1 = I::Sub(x[1], x[2]);
  const V s2 = I::Add(x[3], x[4]), d2 = I::Sub(x[3], x[4]);
  y[0] = I::Add(x[0], I::Add(s1, s2));
  y[1] = I::MulAdd(I::Set(2), d2, d1);
  if constexpr (M > 2) {
    y[2] = I::MulAdd(I::Set(4), s2, s1);
    y[3] = I::MulAdd(I::Set(8), d2, d1);
  }
  // Infinity enters the last output alone: y[1] for M = 2, y[3] for M = 4.
  y[M - 1] = I::Add(x[5], y[M - 1]);
}

template <class I, int M>
ZEM_ALWAYS_INLINE void OutOfTile(const typename I::V (&x)[8], typename I::V (&y)[M]) {
  using V = typename I::V;
  const V s1 = I::Add(x[1], x[2]), d1 = I::Sub(x[1], x[2]);
  const V s2 = I::Add(x[3], x[4]), d2 = I::Sub(x[3], x[4]);
  const V s3 = I::Add(x[5], x[6]), d3 = I::Sub(x[5], x[6]);
  y[0] = I::Add(I::Add(x[0], s1), I::Add(s2, s3));
  y[1] = I::MulAdd(I::Set(2), d2, I::MulAdd(I::Set(.5f), d3, d1));
  if constexpr (M > 2) {
    // The third pair takes powers of 1/2 where the second takes those of 2: here 0.25 beside 4.
    y[2] = I::MulAdd(I::Set(4), s2, I::MulAdd(I::Set(.25f), s3, s1));
    y[3] = I::MulAdd(I::Set(8), d2, I::MulAdd(I::Set(.125f), d3, d1));
  }
  if constexpr (M > 4) {
    y[4] = I::MulAdd(I::Set(16), s2, I::MulAdd(I::Set(.0625f), s3, s1));
    y[5] = I::MulAdd(I::Set(32), d2, I::MulAdd(I::Set(.03125f), d3, d1));
  }
  y[M - 1] = I::Add(y[M - 1], x[7]);
}

// 8x8, in each half of 16 lanes.
template <class I>
ZEM_ALWAYS_INLINE void Transpose(typename I::V (&r)[8]) {
  typename I::V a[8], b[8];
#pragma GCC unroll 4
  for (int i = 0; i < 8; i += 2) {
    a[i] = I::UnpackLow(r[i], r[i + 1]);
    a[i + 1] = I::UnpackHigh(r[i], r[i + 1]);
  }
#pragma GCC unroll 2
  for (int i = 0; i < 8; i += 4) {
    // Afterwards b[0] to b[3] hold rows 0 to 3 of columns 0 and 4, 1 and 5, 2 and 6, 3 and 7; b[4]
    // to b[7] hold rows 4 to 7.
    b[i] = I::template Shuffle<0x44>(a[i], a[i + 2]);
    b[i + 1] = I::template Shuffle<0xee>(a[i], a[i + 2]);
    b[i + 2] = I::template Shuffle<0x44>(a[i + 1], a[i + 3]);
    b[i + 3] = I::template Shuffle<0xee>(a[i + 1], a[i + 3]);
  }
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    // Joins the upper and lower four rows of columns i and i + 4.
    r[i] = I::LowQuarters(b[i], b[i + 4]);
    r[i + 4] = I::HighQuarters(b[i], b[i + 4]);
  }
}

}  // namespace
}  // namespace zem
