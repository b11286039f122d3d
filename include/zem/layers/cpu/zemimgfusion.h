#pragma once

#include "zem/layers/cpu/zemeffect.h"

namespace zem {

// Lays a foreground over a background of three channels, as opaque as a mask from 0 to 255 says.
class ZEM_API ZEMImgFusion : public ZEMEffectLayer {
 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
  int OutputChannels(int input_channels) const override;
};

}  // namespace zem
