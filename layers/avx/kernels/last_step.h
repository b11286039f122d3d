#pragma once

namespace zem {

// What a layer does to its sums before it stores them, in place of the layers behind it: up to two
// scales, then an activation, and in front of that or behind it the addition of another tensor.
// Results are those of the AVX layers, bit for bit. The arrays are the layers' own: one float for
// each channel, and nothing behind them.
struct LastStep {
  // y * factor + addend, rounded twice.
  struct Scale {
    const float* factors;
    const float* addends;  // null: 0 is added, which turns -0 into 0
  };
  enum Activation {
    kNone,
    kSlope,   // y >= 0 ? y : y * slope
    kSlopes,  // the same with the channel's slope
    kBounds,  // min(max(y, low), high), where a NaN becomes `low`
  };
  static constexpr int kMostScales = 2;

  int scale_count = 0;
  Activation activation = kNone;
  float slope = 1;
  float low = 0, high = 0;
  const float* slopes = nullptr;
  Scale scales[kMostScales] = {};
  // The tensor to add, or null, and the whole output, whose elements lie as that one's do.
  const float* summands = nullptr;
  const float* output = nullptr;
  bool adds_last = false;
};

}  // namespace zem
