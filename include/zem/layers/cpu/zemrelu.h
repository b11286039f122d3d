#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// "ReLU": 0, or x times the slope, below zero. "ReLUX": between 0 and the slope.
class ZEM_API ZEMReLU : public ZEMActivationLayer {
 public:
  bool is_bounded() const;
  float slope() const { return slope_; }
  void set_slope(float slope) { slope_ = slope; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const override;
  void Row(const float* in, float* out, int width, int channel) const override;
  LayerStats WorkPerElement() const override { return {.cmp_cnt = 1}; }

  float slope_ = 0;
};

}  // namespace zem
