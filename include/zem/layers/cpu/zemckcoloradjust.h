#pragma once

#include "zem/layers/cpu/zemckramp.h"

namespace zem {

// Of a picture and its distances from the key colour: the picture without the backdrop's spill, and
// the matte as a fourth channel.
class ZEM_API ZEMCKColorAdjust : public ZEMCKRampLayer {
 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
  int OutputChannels(int) const override { return 4; }
};

}  // namespace zem
