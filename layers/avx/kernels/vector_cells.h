#pragma once

#include "layers/avx/kernels/vector_math.h"
#include "layers/cpu/recurrent.h"

// Gates and matrices for RunGru and RunLstm, with 8 lanes. Included inside a region.
namespace zem {
namespace {

// Exp never overflows, so both stay finite whatever the sums are.
template <class I>
struct VectorGates {
  void Sigmoid(float* row, int count) const {
    for (int i = 0; i < count; i += kPanel) {
      I::Store(row + i, 1.0f / (Exp<I>(-I::Load(row + i)) + 1.0f));
    }
  }
  void Tanh(float* row, int count) const {
    for (int i = 0; i < count; i += kPanel) {
      I::Store(row + i, 2.0f / (Exp<I>(I::Load(row + i) * -2.0f) + 1.0f) - 1.0f);
    }
  }
};

// What VectorPanels asks of its weights: those of a panel for one value, at their PanelIndex; what
// the sums begin with, given their start values; and what becomes of the sums from `unit` on.
struct FloatPanelWeights {
  const float* weights;

  ZEM_ALWAYS_INLINE __m256 Load(int64_t index) const { return _mm256_loadu_ps(weights + index); }
  ZEM_ALWAYS_INLINE __m256 Begin(const float* start) const { return _mm256_loadu_ps(start); }
  ZEM_ALWAYS_INLINE __m256 Finish(__m256 sums, int /*unit*/, const float* /*start*/) const {
    return sums;
  }
};

template <class I, class Weights>
struct VectorPanels {
  Weights weights;
  int columns;

  // As that of FloatPanels. 8 sums hide how long an addition takes.
  [[gnu::noinline]] void Sum(int first, int count, const float* x, const float* start,
                             float* sums) const {
    SumAll<8, 1>(first, count, x, 0, start, sums, 0);
  }
  // The same for kStepsAtOnce steps: 12 sums, 3 weights and a value fill the registers.
  [[gnu::noinline]] void SumSteps(int first, int count, const float* x, int64_t x_stride,
                                  const float* start, float* sums, int64_t sums_stride) const {
    SumAll<3, kStepsAtOnce>(first, count, x, x_stride, start, sums, sums_stride);
  }

 private:
  // What is left behind the blocks of kPanels makes one smaller block.
  template <int kPanels, int kSteps>
  ZEM_ALWAYS_INLINE void SumAll(int first, int count, const float* x, int64_t x_stride,
                                const float* start, float* sums, int64_t sums_stride) const {
    int unit = 0;
    for (; unit + kPanels * kPanel <= count; unit += kPanels * kPanel) {
      SumBlock<kPanels, kSteps>(first + unit, x, x_stride, start + unit, sums + unit, sums_stride);
    }
    if constexpr (kPanels > 1) {
      if (unit == count) return;
      SumAll<kPanels - 1, kSteps>(first + unit, count - unit, x, x_stride, start + unit,
                                  sums + unit, sums_stride);
    }
  }

  template <int kPanels, int kSteps>
  ZEM_ALWAYS_INLINE void SumBlock(int first, const float* x, int64_t x_stride, const float* start,
                                  float* sums, int64_t sums_stride) const {
    const int64_t panel_size = int64_t{columns} * kPanel;
    const int64_t begin = first / kPanel * panel_size;
    __m256 sum[kSteps * kPanels];
#pragma GCC unroll 12
    for (int i = 0; i < kSteps * kPanels; ++i) sum[i] = weights.Begin(start + i % kPanels * kPanel);
    for (int64_t column = 0; column < columns; ++column) {
      __m256 weight[kPanels];
#pragma GCC unroll 8
      for (int i = 0; i < kPanels; ++i)
        weight[i] = weights.Load(begin + i * panel_size + column * kPanel);
#pragma GCC unroll 12
      for (int i = 0; i < kSteps * kPanels; ++i) {
        sum[i] = I::MulAdd(weight[i % kPanels], I::Set(x[i / kPanels * x_stride + column]), sum[i]);
      }
    }
#pragma GCC unroll 12
    for (int i = 0; i < kSteps * kPanels; ++i) {
      const int unit = i % kPanels * kPanel;
      I::Store(sums + i / kPanels * sums_stride + unit,
               weights.Finish(sum[i], first + unit, start + unit));
    }
  }
};

}  // namespace
}  // namespace zem
