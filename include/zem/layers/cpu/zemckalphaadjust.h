#pragma once

#include "zem/layers/cpu/zemckramp.h"

namespace zem {

// A matte from 0 to 255, of distances from the key colour.
class ZEM_API ZEMCKAlphaAdjust : public ZEMCKRampLayer {
 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
};

}  // namespace zem
