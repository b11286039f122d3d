#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// The sigmoid function made of straight lines.
class ZEM_API ZEMHSigmoid : public ZEMActivationLayer {
 protected:
  LogPlace log_place() const override;
  void Row(const float* in, float* out, int width, int channel) const override;
};

}  // namespace zem
