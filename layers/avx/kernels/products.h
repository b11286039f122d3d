#pragma once

#include "layers/avx/kernels/counts.h"
#include "layers/avx/kernels/last_step.inl"
#include "layers/avx/kernels/vector8.h"

// Sums of products, the heart of most kernels: O outputs x N vectors of columns, which stay in
// registers from the first product to the last.
namespace zem {
namespace {

// The columns that the i-th factor is for.
struct Panel {
  const float* data;
  int64_t step;
  ZEM_ALWAYS_INLINE const float* operator[](int i) const { return data + i * step; }
};
struct Taps {
  const float* data;
  const int64_t* places;
  ZEM_ALWAYS_INLINE const float* operator[](int i) const { return data + places[i]; }
  ZEM_ALWAYS_INLINE Taps Behind(int64_t columns) const { return {data + columns, places}; }
};
// Rows of 8 columns that lie `pitch` apart, while those of the output follow each other.
struct ShortRows {
  Taps first;
  int64_t pitch;
  ZEM_ALWAYS_INLINE ShortRows Behind(int64_t columns) const {
    return {first.Behind(columns / 8 * pitch), pitch};
  }
};

// The v-th vector of columns for the i-th factor.
template <class I, class Source>
ZEM_ALWAYS_INLINE typename I::V LoadColumns(const Source& in, int i, int v) {
  return I::Load(in[i] + v * I::kLanes);
}
template <class I>
ZEM_ALWAYS_INLINE typename I::V LoadColumns(const ShortRows& in, int i, int v) {
  const float* row = in.first[i] + v * (I::kLanes / 8) * in.pitch;
  return I::Join(_mm256_loadu_ps(row), _mm256_loadu_ps(row + in.pitch));
}

// Where finished sums go.
struct Target {
  float* data;
  int64_t plane;      // from an output to the next
  int64_t columns;    // and no more, up to a multiple of 8
  int outputs;        // and no more
  const float* bias;  // of all channels
  const LastStep* last;
  int channel;  // of the first output
};

template <class I, int O, int N, class Source, class Weights>
ZEM_ALWAYS_INLINE void Accumulate(int products, Weights w, Source in, typename I::V (&sums)[O][N]) {
  for (int i = 0; i < products; ++i, w += O) {
    typename I::V x[N];
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) x[v] = LoadColumns<I>(in, i, v);
#pragma GCC unroll 16
    for (int o = 0; o < O; ++o) {
      const typename I::V factor = I::Set(w[o]);
#pragma GCC unroll 16
      for (int v = 0; v < N; ++v) sums[o][v] = I::MulAdd(factor, x[v], sums[o][v]);
    }
  }
}

// The last of a block's outputs may not exist. They then count as the one before them.
ZEM_ALWAYS_INLINE int Existing(int o, const Target& to) {
  return o < to.outputs ? o : to.outputs - 1;
}

template <class I, int O, int N>
ZEM_ALWAYS_INLINE void Activate(const Target& to, typename I::V (&sums)[O][N]) {
#pragma GCC unroll 16
  for (int o = 0; o < O; ++o) {
    const int channel = to.channel + Existing(o, to);
    ActivateLanes<I>(*to.last, sums[o], [=](const float* array) { return I::Set(array[channel]); });
  }
}

template <class I, int O, int N>
ZEM_ALWAYS_INLINE void AddSummands(const Target& to, typename I::V (&sums)[O][N]) {
  const float* summands = Beside(*to.last, to.data);
#pragma GCC unroll 16
  for (int o = 0; o < O; ++o) {
    const float* from = summands + Existing(o, to) * to.plane;
#pragma GCC unroll 16
    for (int v = 0; v < N - 1; ++v) sums[o][v] = I::Add(sums[o][v], I::Load(from + v * I::kLanes));
    constexpr int kLast = (N - 1) * I::kLanes;
    sums[o][N - 1] = I::Add(sums[o][N - 1], I::Load(from + kLast, to.columns - kLast));
  }
}

// All outputs take each part of the last step together: if every one asked what the step is, that
// would take a tenth as long as 32 products.
template <class I, int O, int N>
ZEM_ALWAYS_INLINE void Finish(const Target& to, typename I::V (&sums)[O][N]) {
  const LastStep& step = *to.last;
  if (step.scale_count > 0) {
#pragma GCC unroll 16
    for (int o = 0; o < O; ++o) {
      const int channel = to.channel + Existing(o, to);
      ScaleLanes<I>(step, sums[o], [=](const float* array) { return I::Set(array[channel]); });
    }
  }
  if (step.summands && !step.adds_last) AddSummands<I>(to, sums);
  // Twice, so that each is compiled without asking for the other.
  if (step.activation == LastStep::kBounds)
    Activate<I>(to, sums);
  else if (step.activation != LastStep::kNone)
    Activate<I>(to, sums);
  if (step.summands && step.adds_last) AddSummands<I>(to, sums);
#pragma GCC unroll 16
  for (int o = 0; o < O; ++o) {
    if (o >= to.outputs) return;
    float* out = to.data + o * to.plane;
#pragma GCC unroll 16
    for (int v = 0; v < N - 1; ++v) I::Store(out + v * I::kLanes, sums[o][v]);
    constexpr int kLast = (N - 1) * I::kLanes;
    I::Store(out + kLast, sums[o][N - 1], to.columns - kLast);
  }
}

template <class I, int O, int N, class Source, class To>
[[gnu::noinline]] void Products(int products, const float* w, Source in, const To& to) {
  typename I::V sums[O][N];
#pragma GCC unroll 16
  for (int o = 0; o < O; ++o) {
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) sums[o][v] = I::Set(to.bias[to.channel + o]);
  }
  Accumulate<I, O, N>(products, w, in, sums);
  Finish<I>(to, sums);
}

// Without bias and last step, to a panel that has room for everything.
template <class I, int O, int N, class Source>
[[gnu::noinline]] void RawProducts(int products, const float* w, Source in, float* panel,
                                   int64_t step) {
  typename I::V sums[O][N] = {};
  Accumulate<I, O, N>(products, w, in, sums);
#pragma GCC unroll 16
  for (int o = 0; o < O; ++o) {
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) I::Store(panel + o * step + v * I::kLanes, sums[o][v]);
  }
}

template <class I>
constexpr int kPanel = I::kVectors* I::kLanes;  // columns that the registers hold

// Weights lie in blocks of kOutputs outputs, product after product. The last block may be of 4, and
// a single output stands alone.
template <class I>
ZEM_ALWAYS_INLINE int BlockWidth(int outputs, int first) {
  return outputs - first > 4 ? I::kOutputs : outputs == 1 ? 1 : 4;
}

template <class I>
int64_t WeightPlace(int o, int64_t i, int outputs, int64_t products) {
  const int first = o / I::kOutputs * I::kOutputs;
  return first * products + i * BlockWidth<I>(outputs, first) + o - first;
}

template <class I>
void Pack(const float* weights, int outputs, int products, float* packed) {
  for (int o = 0; o < outputs; ++o) {
    for (int i = 0; i < products; ++i) {
      packed[WeightPlace<I>(o, i, outputs, products)] = weights[int64_t{o} * products + i];
    }
  }
}

// One block of outputs for N vectors of columns.
template <class I, int N, class Source, class To>
ZEM_ALWAYS_INLINE void BlockOf(int width, int products, const float* w, Source in, const To& to) {
  if (width > 4)
    Products<I, I::kOutputs, N>(products, w, in, to);
  else if (width == 4)
    Products<I, 4, N>(products, w, in, to);
  else
    Products<I, 1, N>(products, w, in, to);
}

// And for as many columns as there are, or as the registers hold.
template <class I, class Source>
ZEM_ALWAYS_INLINE void Block(int width, int products, const float* w, Source in, const Target& to) {
  const int64_t vectors = (to.columns + I::kLanes - 1) / I::kLanes;
  WithConstant<I::kVectors>(vectors, [&](auto n) { BlockOf<I, n>(width, products, w, in, to); });
}

// The same for 4 outputs and more, without bias and last step.
template <class I, class Source>
ZEM_ALWAYS_INLINE void RawBlock(int width, int64_t vectors, int products, const float* w, Source in,
                                float* panel) {
  WithConstant<I::kVectors>(vectors, [&](auto n) {
    if (width > 4)
      RawProducts<I, I::kOutputs, n>(products, w, in, panel, kPanel<I>);
    else
      RawProducts<I, 4, n>(products, w, in, panel, kPanel<I>);
  });
}

}  // namespace
}  // namespace zem
