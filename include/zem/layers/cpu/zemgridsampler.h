#pragma once

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// Reads the picture of input 0 at the places that input 1 gives, -1 to 1 being its left to right
// and top to bottom edge. Around it everything is 0, and so is what a smaller grid leaves out.
class ZEM_API ZEMGridSampler : public ZEMPlanarLayer {
 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
};

}  // namespace zem
