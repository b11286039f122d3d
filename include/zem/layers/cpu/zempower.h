#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// (scale * x + shift)^power. Out of place, reciprocals of numbers near 0 stay finite.
class ZEM_API ZEMPower : public ZEMActivationLayer {
 public:
  const float& power() const { return power_; }
  void set_power(float power) { power_ = power; }
  const float& scale() const { return scale_; }
  void set_scale(float scale) { scale_ = scale; }
  const float& shift() const { return shift_; }
  void set_shift(float shift) { shift_ = shift; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  void Row(const float* in, float* out, int width, int channel) const override;

  float power_ = 1;
  float scale_ = 1;
  float shift_ = 0;
};

}  // namespace zem
