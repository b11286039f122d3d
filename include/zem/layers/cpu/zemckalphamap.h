#pragma once

#include "zem/layers/cpu/zemeffect.h"

namespace zem {

// Stretches what lies between two bounds to between 0 and 255, in every channel.
class ZEM_API ZEMCKAlphaMap : public ZEMEffectLayer {
 public:
  const MatteBounds& bounds() const { return bounds_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
  int OutputChannels(int input_channels) const override { return input_channels; }

 private:
  MatteBounds bounds_;
};

}  // namespace zem
