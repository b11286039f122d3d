#pragma once

#include "layers/avx/kernels/products.h"

// Depthwise 3x3 and 5x5 at stride 1 or 2: straight from the input, without a packed border. At
// stride 1, outputs lie at the middle of their inputs' columns.
namespace zem {
namespace {

template <class I>
struct LastStepOfPlane {
  const LastStep* last;
  int channel;

  template <int N>
  ZEM_ALWAYS_INLINE void operator()(typename I::V (&sums)[N]) const {
    ApplyToChannel<I>(*last, channel, sums);
  }
};

// The last two columns of one vector before the first ones of the next.
template <class I>
ZEM_ALWAYS_INLINE typename I::V TwoBack(typename I::V before, typename I::V here) {
  if constexpr (I::kLanes == 8)
    return I::template Shifted<8>(I::HighLow(before, here), here);
  else
    return I::TwoBack(before, here);
}

// Up to 8 lanes load the columns of each tap. 16 lanes load every input once and shift it in
// registers: a load across two cache lines costs as much as two. From one step to the next, `here`
// holds the columns at x and `before` those in front of them; at stride 2, the last even and odd
// ones.
// A column is a T, and a vector holds I::kLanes of them.
template <class I, int K, int R, int S, class T = float, class Finish = LastStepOfPlane<I>>
struct DepthwiseRows {
  using V = typename I::V;
  static constexpr int kInputs = (R - 1) * S + K, kHalf = K / 2;
  static constexpr bool kLoadsTaps = S == 1 && sizeof(V) == 32;

  const T* rows[kInputs];
  V weights[K * K], bias;
  V before[kInputs], here[kInputs];
  Finish finish;
  int width;
  int left = 0;  // at stride 2: columns that the first output reads in front of its last two

  template <bool kEdge>
  ZEM_ALWAYS_INLINE V Columns(int row, int x) const {
    return kEdge ? I::LoadWithin(rows[row], x, width) : I::Load(rows[row] + x);
  }

  template <bool kEdge>
  ZEM_ALWAYS_INLINE void LoadTaps(int row, int x, V (&tap)[K]) {
    if constexpr (kLoadsTaps) {
#pragma GCC unroll 5
      for (int q = 0; q < K; ++q) tap[q] = Columns<kEdge>(row, x + q - kHalf);
    } else if constexpr (S == 1) {
      const V back = before[row], at = here[row];
      const V next = Columns<kEdge>(row, x + I::kLanes);
      tap[kHalf - 1] = I::OneBack(back, at);
      tap[kHalf] = at;
      tap[kHalf + 1] = I::OneOn(at, next);
      if constexpr (K == 5) {
        tap[0] = I::TwoBack(back, at);
        tap[4] = I::TwoOn(at, next);
      }
      before[row] = at;
      here[row] = next;
    } else {
      const int at = 2 * x + left;
      const V a = Columns<kEdge>(row, at), b = Columns<kEdge>(row, at + I::kLanes);
      const V even = I::Even(a, b), odd = I::Odd(a, b);
      tap[K - 3] = I::OneBack(before[row], odd);
      tap[K - 2] = even;
      tap[K - 1] = odd;
      if constexpr (K == 5) {
        tap[0] = TwoBack<I>(before[row], odd);
        tap[1] = I::OneBack(here[row], even);
        here[row] = even;
      }
      before[row] = odd;
    }
  }

  template <bool kEdge>
  ZEM_ALWAYS_INLINE void Step(int x, T* out, int64_t pitch) {
    V sums[R];
#pragma GCC unroll 8
    for (int r = 0; r < R; ++r) sums[r] = bias;
#pragma GCC unroll 16
    for (int row = 0; row < kInputs; ++row) {
      V tap[K];
      LoadTaps<kEdge>(row, x, tap);
      // Neighbouring products go into different sums, and don't wait for each other.
#pragma GCC unroll 5
      for (int q = 0; q < K; ++q) {
#pragma GCC unroll 8
        for (int r = 0; r < R; ++r) {
          const int line = row - r * S;  // of the kernel
          if (line >= 0 && line < K) sums[r] = I::MulAdd(tap[q], weights[line * K + q], sums[r]);
        }
      }
    }
    finish(sums);
#pragma GCC unroll 8
    for (int r = 0; r < R; ++r) {
      if (kEdge)
        I::StoreFirst(out + r * pitch + x, sums[r], pitch - x);
      else
        I::Store(out + r * pitch + x, sums[r]);
    }
  }

  ZEM_ALWAYS_INLINE void Run(T* out, int pitch) {
#pragma GCC unroll 16
    for (int row = 0; row < kInputs; ++row) {
      before[row] = I::Set(0);
      here[row] = S == 1 ? I::LoadWithin(rows[row], 0, width) : I::Set(0);
      if (S == 2 && left > 0) {
        const V a = I::LoadWithin(rows[row], left - 2 * I::kLanes, width);
        const V b = I::LoadWithin(rows[row], left - I::kLanes, width);
        here[row] = I::Even(a, b);
        before[row] = I::Odd(a, b);
      }
    }
    int x = 0;
    if (kLoadsTaps) {
      Step<true>(x, out, pitch);
      x = I::kLanes;
    }
    const int ahead = S == 1 ? I::kLanes : left;
    for (; (x + I::kLanes) * S + ahead <= width; x += I::kLanes) Step<false>(x, out, pitch);
    for (; x < pitch; x += I::kLanes) Step<true>(x, out, pitch);
  }
};

template <class I, int K, int R, int S>
void DepthwiseGroup(const ConvJob& j, int channel, int y, const float* zeros) {
  DepthwiseRows<I, K, R, S> rows;
#pragma GCC unroll 25
  for (int i = 0; i < K * K; ++i) rows.weights[i] = I::Set(j.weights[channel * K * K + i]);
  rows.bias = I::Set(j.bias[channel]);
  rows.finish = {&j.last, channel};
  rows.width = j.in.w;
  if (S == 2) rows.left = K - 2 - j.pad_x;
#pragma GCC unroll 16
  for (int i = 0; i < rows.kInputs; ++i) {
    const int from = (j.first + y) * S + i - j.pad_y;
    rows.rows[i] = from >= 0 && from < j.in.h ? j.in.row(0, channel, from) : zeros;
  }
  rows.Run(j.out.row(0, channel, y), static_cast<int>(j.out.row_stride));
}

// 5x5 planes with 16 lanes: R output rows of N vectors of columns side by side, from x on. Each
// product waits for the one before it in its sum, so the processor needs about 8 sums at a time. A
// single vector goes on to the rows' end, with its weights in registers.
//
// Each input row adds its products to every output row whose window it lies in. These are the
// kernel's lines; behind its last one a sum is whole, and stored:
//
//                      stride 1                   stride 2
//   input row   sums[0] [1] [2] [3] [4]       sums[0] [1] [2]
//       0             0                             0
//       1             1   0                         1
//       2             2   1   0                     2   0
//       3             3   2   1   0                 3   1
//       4             4   3   2   1   0             4   2   0
//
// For the kernel's column q at stride 1, lane i of taps[n] has input column x - pad + q + 16n + i.
// At stride 2 it is loaded for q = 0, 2 and 4, with the columns for q + 1. From c0 = 2x - pad + q
// on:
//
//   loaded    c0 c1 c2 c3  c4 c5 ...  and  c16 c17 ... c31
//   taps[0]   c0 c2 c16 c18  c4 c6 c20 c22 ...   for q
//   taps[1]   c1 c3 c17 c19  c5 c7 c21 c23 ...   for q + 1
//
// The sums keep that order until they are stored.
//
// The empty asm on `column` has every load add it to the row itself: from a sum made beforehand
// they take a tenth longer.
template <class I, int S, int R, int N>
[[gnu::noinline]] void WalkDown(const ConvJob& j, int channel, const float* const* rows, int x,
                                float* out) {
  using V = typename I::V;
  constexpr int K = 5;
  const float* weights = j.weights + channel * K * K;
  const V bias = I::Set(j.bias[channel]);
  const int64_t pitch = j.out.row_stride;
  V held[K * K];
#pragma GCC unroll 25
  for (int i = 0; i < K * K; ++i) held[i] = I::Set(weights[i]);
  do {
    int64_t column = x * S - j.pad_x;
    typename I::Lanes inside[N * S][K];
#pragma GCC unroll 3
    for (int v = 0; v < N * S; ++v) {
#pragma GCC unroll 5
      for (int q = 0; q < K; q += S) inside[v][q] = I::Within(column + v * I::kLanes + q, j.in.w);
    }
    const typename I::Lanes stored = I::Within(x + (N - 1) * I::kLanes, pitch);
    V sums[R][N];
#pragma GCC unroll 8
    for (int r = 0; r < R; ++r) {
#pragma GCC unroll 3
      for (int n = 0; n < N; ++n) sums[r][n] = bias;
    }
#pragma GCC unroll 12
    for (int row = 0; row < (R - 1) * S + K; ++row) {
      asm("" : "+r"(weights));  // or g++ keeps them in registers, and sums in memory
      V taps[N * S];
#pragma GCC unroll 5
      for (int q = 0; q < K; ++q) {
#pragma GCC unroll 3
        for (int v = 0; v < N * S; ++v) {
          if (q % S != 0) continue;
          asm("" : "+r"(column));
          const float* from = rows[row] + column + (v * I::kLanes + q);
          if (v < N - 1 && (v > 0 || q >= K / 2)) {
            taps[v] = I::Load(from);
            asm("" : "+v"(taps[v]));  // or g++ loads it anew for every product
          } else {
            taps[v] = I::LoadLanes(from, inside[v][q]);
          }
        }
        if (S == 2 && q % S == 0) {
          const V even = I::template Shuffle<0x88>(taps[0], taps[S - 1]);
          taps[S - 1] = I::template Shuffle<0xdd>(taps[0], taps[S - 1]);
          taps[0] = even;
        }
#pragma GCC unroll 8
        for (int r = 0; r < R; ++r) {
          const int line = row - r * S;  // of the kernel
          if (line < 0 || line >= K) continue;
          const V weight = N == 1 ? held[line * K + q] : I::Set(weights[line * K + q]);
#pragma GCC unroll 3
          for (int n = 0; n < N; ++n) sums[r][n] = I::MulAdd(taps[n + q % S], weight, sums[r][n]);
        }
      }
      if (row < K - 1 || (row - K + 1) % S != 0) continue;
      const int r = (row - K + 1) / S;
      float* to = out + r * pitch + x;
#pragma GCC unroll 3
      for (int n = 0; n < N - 1; ++n) I::Store(to + n * I::kLanes, sums[r][n]);
      I::StoreLanes(to + (N - 1) * I::kLanes, stored,
                    S == 2 ? I::InOrder(sums[r][N - 1]) : sums[r][N - 1]);
    }
    x += I::kLanes;
  } while (N == 1 && x < pitch);
}

template <class I, int S, int R>
void WalkRows(const ConvJob& j, int channel, int y, const float* zeros) {
  constexpr int kInputs = (R - 1) * S + 5, kMost = S == 1 ? 3 : 1;
  const float* rows[kInputs];
#pragma GCC unroll 12
  for (int i = 0; i < kInputs; ++i) {
    const int from = (j.first + y) * S + i - j.pad_y;
    rows[i] = from >= 0 && from < j.in.h ? j.in.row(0, channel, from) : zeros;
  }
  float* out = j.out.row(0, channel, y);
  for (int x = 0, vectors; x < j.out.row_stride; x += vectors * I::kLanes) {
    // All but the last vector read whole taps, up to two columns further on.
    const int left = S == 1 ? (j.in.w - x + I::kLanes - 2) / I::kLanes : 1;
    vectors = left == 4 ? 2 : Max(1, Min(left, kMost));
    WithConstant<kMost>(vectors, [&](auto n) { WalkDown<I, S, R, n>(j, channel, rows, x, out); });
    if (vectors == 1) return;
  }
}

template <class I, int S>
void WalkPlane(const ConvJob& j, int channel, const float* zeros) {
  int y = 0;
  if constexpr (S == 1) {
    for (; y + 8 <= j.out.h; y += 8) WalkRows<I, S, 8>(j, channel, y, zeros);
  }
  for (; y + 4 <= j.out.h; y += 4) WalkRows<I, S, 4>(j, channel, y, zeros);
  for (; y + 2 <= j.out.h; y += 2) WalkRows<I, S, 2>(j, channel, y, zeros);
  for (; y < j.out.h; ++y) WalkRows<I, S, 1>(j, channel, y, zeros);
  // Branches between the products would cost more than another pass.
  if (j.last.scale_count == 0 && j.last.activation == LastStep::kNone) return;
  float* out = j.out.row(0, channel, 0);
  for (int64_t left = j.out.h * j.out.row_stride; left > 0; left -= I::kLanes, out += I::kLanes) {
    typename I::V results[1] = {I::Load(out, left)};
    ApplyToChannel<I>(j.last, channel, results);
    I::Store(out, results[0], left);
  }
}

// Output rows of 8 columns: a vector holds two of them. Two times P rows from row y on, of every
// channel of the job. For input row i of those that they read:
//
//   lanes     0 to 7                     8 to 15
//   tap[q]    row i, from column q on    row i + S, the same; at stride 2 every other column
//   sums[p]   output row y + 2p          output row y + 2p + 1
//
// So one weight, of the kernel's line i - 2Sp, serves both rows.
template <class I, int K, int S, int P>
[[gnu::noinline]] void PairsOfRows(const ConvJob& j, int y) {
  using V = typename I::V;
  constexpr int kInputs = 2 * S * (P - 1) + K, kHalf = K / 2;
  const int first = (j.first + y) * S - j.pad_y;
  const int64_t pitch = j.in.row_stride;
  typename I::Lanes inside[kInputs + S];  // of the input rows; at stride 1, with the next one's
  for (int i = 0; i < kInputs + S; ++i)
    inside[i] =
        S == 1 ? I::TwoRows(first + i, j.in.w, j.in.h) : I::OneRow(first + i, j.in.w, j.in.h);
  for (int c = j.groups.first; c < Min(j.out.c, j.groups.end); ++c) {
    FetchAhead(j, c, first, kInputs);
    const float* in = j.in.plane(0, c) + pitch * first;
    const float* weights = j.weights + c * K * K;
    V sums[P];
#pragma GCC unroll 4
    for (int p = 0; p < P; ++p) sums[p] = I::Set(j.bias[c]);
#pragma GCC unroll 20
    for (int i = 0; i < kInputs; ++i) {
      if (i % (2 * S) >= K) continue;
      V tap[K];
      const V a = I::LoadLanes(in + pitch * i, inside[i]);
      if constexpr (S == 1) {
        tap[kHalf - 1] = I::template RowsOn<-1>(a);
        tap[kHalf] = a;
        tap[kHalf + 1] = I::template RowsOn<1>(a);
        if constexpr (K == 5) {
          tap[0] = I::template RowsOn<-2>(a);
          tap[4] = I::template RowsOn<2>(a);
        }
      } else {
        const V b = I::LoadLanes(in + pitch * (i + S), inside[i + S]);
        const V even = I::Even(a, b), odd = I::Odd(a, b);
        tap[kHalf - 1] = I::template RowsOn<-1>(odd);
        tap[kHalf] = even;
        tap[kHalf + 1] = odd;
        if constexpr (K == 5) {
          tap[0] = I::template RowsOn<-1>(even);
          tap[4] = I::template RowsOn<1>(even);
        }
      }
#pragma GCC unroll 5
      for (int q = 0; q < K; ++q) {
#pragma GCC unroll 4
        for (int p = 0; p < P; ++p) {
          const int line = i - 2 * S * p;  // of the kernel
          if (line >= 0 && line < K)
            sums[p] = I::MulAdd(tap[q], I::Set(weights[line * K + q]), sums[p]);
        }
      }
    }
    ApplyToChannel<I>(j.last, c, sums);
    float* out = j.out.row(0, c, y);
#pragma GCC unroll 4
    for (int p = 0; p < P; ++p) I::StoreFirst(out + 16 * p, sums[p], 8 * (j.out.h - y - 2 * p));
  }
}

template <class I, int K, int S>
void DepthwisePlanes(const ConvJob& j, const float* zeros) {
  if constexpr (I::kLanes == 16) {
    if (j.in.row_stride <= 8 * S && j.out.row_stride == 8 && j.pad_x == K / 2) {
      constexpr int kPairs = 4;
      for (int y = 0; y < j.out.h; y += 2 * kPairs) {
        WithConstant<kPairs>((j.out.h - y + 1) / 2, [&](auto n) { PairsOfRows<I, K, S, n>(j, y); });
      }
      return;
    }
  }
  constexpr int kMost = S == 1 ? 4 : 2;  // rows that share loads
  for (int c = j.groups.first; c < Min(j.out.c, j.groups.end); ++c) {
    FetchAhead(j, c, int64_t{j.first} * S - j.pad_y, int64_t{j.out.h} * S + K);
    if constexpr (K == 5 && I::kLanes == 16) {
      WalkPlane<I, S>(j, c, zeros);
    } else {
      int y = 0;
      for (; y + kMost <= j.out.h; y += kMost) DepthwiseGroup<I, K, kMost, S>(j, c, y, zeros);
      for (; y + 2 <= j.out.h; y += 2) DepthwiseGroup<I, K, 2, S>(j, c, y, zeros);
      for (; y < j.out.h; ++y) DepthwiseGroup<I, K, 1, S>(j, c, y, zeros);
    }
  }
}

template <class I>
void Depthwise(const ConvJob& j, const float* zeros) {
  const bool halves = j.stride_w == 2;
  if (j.kernel_w == 5)
    return halves ? DepthwisePlanes<I, 5, 2>(j, zeros) : DepthwisePlanes<I, 5, 1>(j, zeros);
  return halves ? DepthwisePlanes<I, 3, 2>(j, zeros) : DepthwisePlanes<I, 3, 1>(j, zeros);
}

}  // namespace
}  // namespace zem
