#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// The hyperbolic tangent.
class ZEM_API ZEMTanh : public ZEMActivationLayer {
 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  void Row(const float* in, float* out, int width, int channel) const override;

  bool approximate_ = true;  // whether faster forms may be less exact
};

}  // namespace zem
