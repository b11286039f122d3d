#pragma once

// What all kernels do with a pixel's lanes. Included inside a region.
namespace zem {
namespace {

template <class I, int... kLane>
ZEM_ALWAYS_INLINE typename I::Ints LaneNumbers(std::integer_sequence<int, kLane...>) {
  return typename I::Ints{kLane...};
}

template <class I>
ZEM_ALWAYS_INLINE typename I::Ints LaneNumbers() {
  return LaneNumbers<I>(std::make_integer_sequence<int, I::kLanes>());
}

// All bits in the lanes of a block that hold one of `channels`.
template <class I>
ZEM_ALWAYS_INLINE typename I::Ints UsedLanes(int channels, int block) {
  return LaneNumbers<I>() < channels - block * I::kLanes;
}

template <class I>
ZEM_ALWAYS_INLINE void StoreUsed(float* p, typename I::V v, typename I::Ints used) {
  I::Store(p, typename I::V(typename I::Ints(v) & used));
}

// All lanes folded into every one.
template <class I, int kApart = I::kLanes / 2, class Fold>
ZEM_ALWAYS_INLINE typename I::V AcrossLanes(typename I::V v, Fold fold) {
  v = fold(v, __builtin_shuffle(v, LaneNumbers<I>() ^ kApart));
  if constexpr (kApart > 1) v = AcrossLanes<I, kApart / 2>(v, fold);
  return v;
}

// work(formula) with the activation of one block, so that no loop has to ask for its type.
template <class I, class Work>
ZEM_ALWAYS_INLINE void WithEpilogue(const Activation& activation, int channels, int block,
                                    Work work) {
  using V = typename I::V;
  if (activation.type == Activation::kNone) return work([=](V x) { return x; });
  if (activation.type == Activation::kRelu) return work([=](V x) { return x >= 0.0f ? x : V{}; });
  if (activation.type == Activation::kClip) {
    const V min = I::Set(activation.min), max = I::Set(activation.max);
    return work([=](V x) { return I::Min(I::Max(x, min), max); });
  }
  V slopes = I::Set(activation.slopes[0]);
  if (activation.type == Activation::kPRelu) {
    const int first = block * I::kLanes;
    for (int i = 0; i < I::kLanes && first + i < channels; ++i) {
      slopes[i] = activation.slopes[first + i];
    }
  }
  work([=](V x) { return x >= 0.0f ? x : x * slopes; });
}

}  // namespace
}  // namespace zem
