#pragma once

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// Every pixel comes from where the flow of input 1 points, in pixels to the right and down. It is 0
// when that place is not wholly on the picture.
class ZEM_API ZEMWarp : public ZEMPlanarLayer {
 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
};

}  // namespace zem
