#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// x, or alpha times (e^x - 1) below zero.
class ZEM_API ZEMELU : public ZEMActivationLayer {
 public:
  float alpha() const { return alpha_; }
  void set_alpha(float alpha) { alpha_ = alpha; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  void Row(const float* in, float* out, int width, int channel) const override;

  float alpha_ = 0;
};

}  // namespace zem
