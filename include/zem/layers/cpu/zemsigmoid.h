/*
 * Computes the logistic function a row at a time, without parameters of its own; 0 gives 0.5.
 */
#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// 1 / (1 + e^-x)
class ZEM_API ZEMSigmoid : public ZEMActivationLayer {
 protected:
  LogPlace log_place() const override;
  void Row(const float* in, float* out, int width, int channel) const override;
};

}  // namespace zem
