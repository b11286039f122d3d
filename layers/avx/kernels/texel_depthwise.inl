#include "layers/avx/kernels/conv_depthwise.inl"
#include "layers/avx/kernels/texel_vector.h"

// Depthwise layers on textures turn nothing: taps lie a texel apart, and a weight is a texel.
namespace zem {
namespace {

ZEM_ALWAYS_INLINE const FloatTexel* AsTexels(const float* values) {
  return reinterpret_cast<const FloatTexel*>(values);
}

// The last step, and 0 in the lanes behind the last channel.
template <class I>
struct LastStepOfSlice {
  const LastStep* last;
  int slice, channels;

  template <int N>
  ZEM_ALWAYS_INLINE void operator()(typename I::V (&sums)[N]) const {
    using X = TexelVector<I, FloatTexel>;
    ApplyToLanes<I>(*last, sums,
                    [&](const float* array) { return X::Set(AsTexels(array)[slice]); });
    const int used = channels - 4 * slice;
    if (used >= 4) return;
    static constexpr FloatTexel kLane = {{0, 1, 2, 3}};
#pragma GCC unroll 8
    for (int v = 0; v < N; ++v) sums[v] = X::Set(kLane) < I::Set(used) ? sums[v] : I::Set(0);
  }
};

template <class I, class T, int K, int R, int S>
void TexelGroup(const TexelJob& j, int slice, int y, const float* zeros) {
  using X = TexelVector<I, T>;
  DepthwiseRows<X, K, R, S, T, LastStepOfSlice<I>> rows;
#pragma GCC unroll 25
  for (int i = 0; i < K * K; ++i) rows.weights[i] = X::Set(AsTexels(j.weights)[slice * K * K + i]);
  rows.bias = X::Set(AsTexels(j.bias)[slice]);
  rows.finish = {&j.last, slice, j.out.c};
  rows.width = j.in.w;
#pragma GCC unroll 16
  for (int i = 0; i < rows.kInputs; ++i) {
    const int from = (j.first + y) * S + i - K / 2;
    const void* row = zeros;
    if (from >= 0 && from < j.in.h) row = j.source.row(from, slice);
    rows.rows[i] = static_cast<const T*>(row);
  }
  rows.Run(reinterpret_cast<T*>(j.target.row(y, slice)), j.out.w);
}

template <class I, class T, int K, int S>
void TexelSlices(const TexelJob& j, const float* zeros) {
  constexpr int kMost = K == 3 && S == 1 ? 4 : 2;  // as on planes
  for (int z = 0; 4 * z < j.out.c; ++z) {
    int y = 0;
    for (; y + kMost <= j.out.h; y += kMost) TexelGroup<I, T, K, kMost, S>(j, z, y, zeros);
    for (; y < j.out.h; ++y) TexelGroup<I, T, K, 1, S>(j, z, y, zeros);
  }
}

template <class I, class T>
void TexelDepthwise(const TexelJob& j, const float* zeros) {
  if (j.kernel_w == 5) return TexelSlices<I, T, 5, 1>(j, zeros);
  return j.stride_w == 1 ? TexelSlices<I, T, 3, 1>(j, zeros) : TexelSlices<I, T, 3, 2>(j, zeros);
}

// ---- any other shape

struct TexelTaps {
  const FloatTexel* data;
  const int64_t* places;
  ZEM_ALWAYS_INLINE const FloatTexel* operator[](int i) const { return data + places[i]; }
};

// An input row with its border to its runs. It may write a vector past their ends.
template <class I, class T>
void PackTexels(const TexelJob& j, const StripLayout& l, const T* from, int width, FloatTexel* to) {
  using X = TexelVector<I, T>;
  using Floats = TexelVector<I, FloatTexel>;
  const int stride = j.stride_w, pad = j.pad_x;
  const int columns = j.out.w + (j.kernel_w - 1) * j.dilate_x / stride;
  if (stride == 2) {
    FloatTexel* const odd = to + l.run;
    for (int x = 0; x < columns; x += X::kLanes) {
      const typename I::V a = X::LoadAt(from, 2 * x - pad, width);
      const typename I::V b = X::LoadAt(from, 2 * x - pad + X::kLanes, width);
      Floats::Store(to + x, X::Even(a, b));
      Floats::Store(odd + x, X::Odd(a, b));
    }
    return;
  }
  const int step = stride == 1 ? X::kLanes : 1;  // texels of a vector that are in their place
  for (int run = 0; run < stride; ++run, to += l.run) {
    for (int x = 0; x < columns; x += step)
      Floats::Store(to + x, X::LoadAt(from, x * stride + run - pad, width));
  }
}

template <class I, class T, int N>
[[gnu::noinline]] void TexelSums(const TexelJob& j, int taps, int slice, TexelTaps in, T* to,
                                 int columns) {
  using X = TexelVector<I, FloatTexel>;
  typename I::V sums[1][N];
#pragma GCC unroll 8
  for (int v = 0; v < N; ++v) sums[0][v] = X::Set(AsTexels(j.bias)[slice]);
  Accumulate<X, 1, N>(taps, AsTexels(j.weights) + int64_t{slice} * taps, in, sums);
  LastStepOfSlice<I>{&j.last, slice, j.out.c}(sums[0]);
#pragma GCC unroll 8
  for (int v = 0; v < N; ++v)
    TexelVector<I, T>::StoreFirst(to + v * X::kLanes, sums[0][v], columns - v * X::kLanes);
}

template <class I, class T>
void TexelDepthwiseStrips(const TexelJob& j, const StripLayout& l, float* scratch) {
  constexpr int kVectors = 8, kTexels = I::kLanes / 4;
  auto* const packed = reinterpret_cast<FloatTexel*>(scratch);
  const int rows = (j.out.h - 1) * j.stride_h + (j.kernel_h - 1) * j.dilate_y + 1;
  for (int z = 0; 4 * z < j.out.c; ++z) {
    for (int r = 0; r < rows; ++r) {
      if (r % j.stride_h >= RowsRead(j)) continue;
      const int y = j.first * j.stride_h + r - j.pad_y;
      const bool inside = y >= 0 && y < j.in.h;  // a row of the border is one of no width
      PackTexels<I>(j, l, reinterpret_cast<const T*>(j.source.row(inside ? y : 0, z)),
                    inside ? j.in.w : 0,
                    packed + r % j.stride_h * j.stride_w * l.run + r / j.stride_h * l.pitch);
    }
    for (int y = 0; y < j.out.h; ++y) {
      T* const to = reinterpret_cast<T*>(j.target.row(y, z));
      for (int x = 0; x < j.out.w; x += kVectors * kTexels) {
        WithConstant<kVectors>((j.out.w - x + kTexels - 1) / kTexels, [&](auto n) {
          TexelSums<I, T, n>(j, l.taps, z, {packed + y * l.pitch + x, l.places}, to + x,
                             j.out.w - x);
        });
      }
    }
  }
}

}  // namespace
}  // namespace zem
