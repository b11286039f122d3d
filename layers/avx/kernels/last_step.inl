#pragma once

#include "layers/avx/kernels/last_step.h"
#include "layers/avx/kernels/vector8.h"

namespace zem {
namespace {

// The summand of an element of the output.
ZEM_ALWAYS_INLINE const float* Beside(const LastStep& step, const float* out) {
  return step.summands + (out - step.output);
}

template <class I, int N, class Pick>
ZEM_ALWAYS_INLINE void ScaleLanes(const LastStep& step, typename I::V (&y)[N], const Pick& pick) {
  using V = typename I::V;
  for (int s = 0; s < step.scale_count; ++s) {
    const LastStep::Scale& scale = step.scales[s];
    const V factor = pick(scale.factors), addend = scale.addends ? pick(scale.addends) : I::Set(0);
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) y[v] = I::Add(I::Mul(y[v], factor), addend);
  }
}

template <class I, int N, class Pick>
ZEM_ALWAYS_INLINE void ActivateLanes(const LastStep& step, typename I::V (&y)[N],
                                     const Pick& pick) {
  using V = typename I::V;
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

// For vectors of the same channels, whose numbers pick(array) loads. The more vectors, the less the
// branches count. Without `summands_of` nothing is added.
template <class I, int N, class Pick>
ZEM_ALWAYS_INLINE void ApplyToLanes(const LastStep& step, typename I::V (&y)[N], const Pick& pick) {
  ScaleLanes<I>(step, y, pick);
  ActivateLanes<I>(step, y, pick);
}

// summands_of(v) loads those of y[v].
template <class I, int N, class Pick, class SummandsOf>
ZEM_ALWAYS_INLINE void ApplyToLanes(const LastStep& step, typename I::V (&y)[N], const Pick& pick,
                                    const SummandsOf& summands_of) {
  const auto add = [&](bool now) {
    if (!step.summands || !now) return;
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) y[v] = I::Add(y[v], summands_of(v));
  };
  ScaleLanes<I>(step, y, pick);
  add(!step.adds_last);
  ActivateLanes<I>(step, y, pick);
  add(step.adds_last);
}

// All lanes are of one channel.
template <class I, int N, class... SummandsOf>
ZEM_ALWAYS_INLINE void ApplyToChannel(const LastStep& step, int channel, typename I::V (&y)[N],
                                      const SummandsOf&... summands_of) {
  ApplyToLanes<I>(
      step, y, [=](const float* array) { return I::Set(array[channel]); }, summands_of...);
}

// Lanes are the channels from `first` on. Those from `end` on get factors and slopes of 0.
template <class I, int N, class SummandsOf>
ZEM_ALWAYS_INLINE void ApplyToChannels(const LastStep& step, int first, int end,
                                       typename I::V (&y)[N], const SummandsOf& summands_of) {
  ApplyToLanes<I>(
      step, y, [=](const float* array) { return I::LoadWithin(array, first, end); }, summands_of);
}

// Leaves to `step` what comes before the addition, and answers the rest.
ZEM_ALWAYS_INLINE LastStep CutAtSum(LastStep& step) {
  LastStep rest = step;
  rest.scale_count = 0;
  if (!step.summands || step.adds_last)
    rest.activation = LastStep::kNone;
  else
    step.activation = LastStep::kNone;
  return rest;
}

}  // namespace
}  // namespace zem
