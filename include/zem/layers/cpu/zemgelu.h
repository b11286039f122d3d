#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// The Gaussian error linear unit, in the form made with tanh.
class ZEM_API ZEMGeLU : public ZEMActivationLayer {
 protected:
  LogPlace log_place() const override;
  void Row(const float* in, float* out, int width, int channel) const override;
};

}  // namespace zem
