#pragma once

#include "layers/avx/kernels/last_step.h"
#include "layers/avx/kernels/vector8.h"

namespace zem {
namespace {

// For vectors of the same channels, whose numbers pick(array) loads. The more vectors, the less the
// branches count.
template <class I, int N, class Pick>
ZEM_ALWAYS_INLINE void ApplyToLanes(const LastStep& step, typename I::V (&y)[N], const Pick& pick) {
  using V = typename I::V;
  for (int s = 0; s < step.scale_count; ++s) {
    const LastStep::Scale& scale = step.scales[s];
    const V factor = pick(scale.factors), addend = scale.addends ? pick(scale.addends) : I::Set(0);
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) y[v] = I::Add(I::Mul(y[v], factor), addend);
  }
  if (step.activation == LastStep::kBounds) {
    const V low = I::Set(step.low), high = I::Set(step.high);
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) y[v] = I::Min(I::Max(y[v], low), high);
  } else if (step.activation != LastStep::kNone) {
    const V slope = step.activation == LastStep::kSlopes ? pick(step.slopes) : I::Set(step.slope);
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) y[v] = y[v] >= 0.0f ? y[v] : y[v] * slope;
  }
}

// All lanes are of one channel.
template <class I, int N>
ZEM_ALWAYS_INLINE void ApplyToChannel(const LastStep& step, int channel, typename I::V (&y)[N]) {
  ApplyToLanes<I>(step, y, [=](const float* array) { return I::Set(array[channel]); });
}

// Lanes are the channels from `first` on. Those from `end` on get factors and slopes of 0.
template <class I, int N>
ZEM_ALWAYS_INLINE void ApplyToChannels(const LastStep& step, int first, int end,
                                       typename I::V (&y)[N]) {
  ApplyToLanes<I>(step, y, [=](const float* array) { return I::LoadWithin(array, first, end); });
}

}  // namespace
}  // namespace zem
