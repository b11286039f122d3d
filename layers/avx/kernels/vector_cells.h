#pragma once

#include "layers/avx/kernels/vector_math.h"
#include "layers/cpu/recurrent.h"

// Gates and matrices for RunGru and RunLstm. Included inside a region.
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

// Vectors of 16 lanes hold the sums of two steps, which keeps the bits of 8: a single step takes
// these.
template <class I>
using EightLanes = std::conditional_t<I::kLanes == kPanel, I, Vector8<true>>;

template <class I, class Weights>
struct VectorPanels {
  Weights weights;
  int columns;

  // As that of FloatPanels. 8 sums hide how long an addition takes.
  [[gnu::noinline]] void Sum(int first, int count, const float* x, const float* start,
                             float* sums) const {
    SumAll<EightLanes<I>, 8, 1>(first, count, x, 0, start, sums, 0);
  }
  // The same for kStepsAtOnce steps. 12 sums, 3 weights and a value fill 16 registers; 18, 9 and 2
  // nearly fill 32.
  [[gnu::noinline]] void SumSteps(int first, int count, const float* x, int64_t x_stride,
                                  const float* start, float* sums, int64_t sums_stride) const {
    constexpr int kPanels = I::kLanes == kPanel ? 3 : 9;
    SumAll<I, kPanels, kStepsAtOnce>(first, count, x, x_stride, start, sums, sums_stride);
  }

 private:
  // What is left behind the blocks of kPanels makes one smaller block.
  template <class J, int kPanels, int kSteps>
  ZEM_ALWAYS_INLINE void SumAll(int first, int count, const float* x, int64_t x_stride,
                                const float* start, float* sums, int64_t sums_stride) const {
    int unit = 0;
    for (; unit + kPanels * kPanel <= count; unit += kPanels * kPanel) {
      SumBlock<J, kPanels, kSteps>(first + unit, x, x_stride, start + unit, sums + unit,
                                   sums_stride);
    }
    if constexpr (kPanels > 1) {
      if (unit == count) return;
      SumAll<J, kPanels - 1, kSteps>(first + unit, count - unit, x, x_stride, start + unit,
                                     sums + unit, sums_stride);
    }
  }

  template <class J, int kPanels, int kSteps>
  ZEM_ALWAYS_INLINE void SumBlock(int first, const float* x, int64_t x_stride, const float* start,
                                  float* sums, int64_t sums_stride) const {
    using V = typename J::V;
    constexpr int kTogether = J::kLanes / kPanel;  // steps in a vector
    constexpr int kSums = kSteps / kTogether * kPanels;
    const int64_t panel_size = int64_t{columns} * kPanel;
    const int64_t begin = first / kPanel * panel_size;
    V sum[kSums];
#pragma GCC unroll 18
    for (int i = 0; i < kSums; ++i) sum[i] = J::Repeat(weights.Begin(start + i % kPanels * kPanel));
    for (int64_t column = 0; column < columns; ++column) {
      V weight[kPanels];
#pragma GCC unroll 9
      for (int i = 0; i < kPanels; ++i)
        weight[i] = J::Repeat(weights.Load(begin + i * panel_size + column * kPanel));
#pragma GCC unroll 18
      for (int i = 0; i < kSums; ++i) {
        const float* value = x + i / kPanels * kTogether * x_stride + column;
        sum[i] = J::MulAdd(
            weight[i % kPanels],
            J::Join(_mm256_set1_ps(*value), _mm256_set1_ps(value[(kTogether - 1) * x_stride])),
            sum[i]);
      }
    }
#pragma GCC unroll 36
    for (int i = 0; i < kSteps * kPanels; ++i) {
      const int unit = i % kPanels * kPanel, step = i / kPanels;
      const __m256 eight =
          J::Eight(sum[step / kTogether * kPanels + i % kPanels], step % kTogether);
      _mm256_storeu_ps(sums + step * sums_stride + unit,
                       weights.Finish(eight, first + unit, start + unit));
    }
  }
};

}  // namespace
}  // namespace zem
