/*
 * Limits activations row by row to a range; with the default bounds 0 and 6, -2 becomes 0 and 9
 * becomes 6.
 */
#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// Keeps elements between two bounds.
class ZEM_API ZEMClip : public ZEMActivationLayer {
 public:
  float min() const { return min_; }
  float max() const { return max_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  void Row(const float* in, float* out, int width, int channel) const override;
  // One comparison for each bound.
  LayerStats WorkPerElement() const override { return {.cmp_cnt = 2}; }

  float min_ = 0;
  float max_ = 6;
};

}  // namespace zem
