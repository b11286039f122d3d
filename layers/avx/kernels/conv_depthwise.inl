#pragma once

#include "layers/avx/kernels/products.h"

// Depthwise 3x3 at stride 1 or 2, and 5x5 at stride 1, whose outputs lie at the middle of their
// inputs: straight from the input, without a packed border.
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

// Up to 8 lanes load the columns of each tap. 16 lanes load every input once and shift it in
// registers: a load across two cache lines costs as much as two. From one step to the next, `here`
// holds the columns at x, or the odd ones at stride 2, and `before` those in front of them.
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
      const V next = Columns<kEdge>(row, x + I::kLanes);
      tap[kHalf - 1] = I::OneBack(before[row], here[row]);
      tap[kHalf] = here[row];
      tap[kHalf + 1] = I::OneOn(here[row], next);
      if constexpr (K == 5) {
        tap[0] = I::TwoBack(before[row], here[row]);
        tap[4] = I::TwoOn(here[row], next);
      }
      before[row] = here[row];
      here[row] = next;
    } else {
      const V a = Columns<kEdge>(row, 2 * x), b = Columns<kEdge>(row, 2 * x + I::kLanes);
      tap[1] = I::Even(a, b);
      tap[2] = I::Odd(a, b);
      tap[0] = I::OneBack(before[row], tap[2]);
      before[row] = tap[2];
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
#pragma GCC unroll 8
      for (int r = 0; r < R; ++r) {
        const int line = row - r * S;  // of the kernel
        if (line < 0 || line >= K) continue;
#pragma GCC unroll 5
        for (int q = 0; q < K; ++q) sums[r] = I::MulAdd(tap[q], weights[line * K + q], sums[r]);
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
    }
    int x = 0;
    if (kLoadsTaps) {
      Step<true>(x, out, pitch);
      x = I::kLanes;
    }
    constexpr int kAhead = S == 1 ? I::kLanes : 0;
    for (; (x + I::kLanes) * S + kAhead <= width; x += I::kLanes) Step<false>(x, out, pitch);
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
#pragma GCC unroll 16
  for (int i = 0; i < rows.kInputs; ++i) {
    const int from = (j.first + y) * S + i - K / 2;
    rows.rows[i] = from >= 0 && from < j.in.h ? j.in.row(0, channel, from) : zeros;
  }
  rows.Run(j.out.row(0, channel, y), static_cast<int>(j.out.row_stride));
}

template <class I, int K, int S>
void DepthwisePlanes(const ConvJob& j, const float* zeros) {
  constexpr int kMost = S == 1 ? 4 : 2;  // rows that share loads
  for (int c = j.groups.first; c < Min(j.out.c, j.groups.end); ++c) {
    FetchAhead(j, c, int64_t{j.first} * S - K / 2, int64_t{j.out.h} * S + K);
    int y = 0;
    for (; y + kMost <= j.out.h; y += kMost) DepthwiseGroup<I, K, kMost, S>(j, c, y, zeros);
    for (; y + 2 <= j.out.h; y += 2) DepthwiseGroup<I, K, 2, S>(j, c, y, zeros);
    for (; y < j.out.h; ++y) DepthwiseGroup<I, K, 1, S>(j, c, y, zeros);
  }
}

template <class I>
void Depthwise(const ConvJob& j, const float* zeros) {
  if (j.kernel_w == 5) return DepthwisePlanes<I, 5, 1>(j, zeros);
  return j.stride_w == 1 ? DepthwisePlanes<I, 3, 1>(j, zeros) : DepthwisePlanes<I, 3, 2>(j, zeros);
}

}  // namespace
}  // namespace zem
