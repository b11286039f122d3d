#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// x times its hard sigmoid.
class ZEM_API ZEMHSwish : public ZEMActivationLayer {
 protected:
  LogPlace log_place() const override;
  void Row(const float* in, float* out, int width, int channel) const override;
};

}  // namespace zem
