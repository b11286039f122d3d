#pragma once

#include "zem/layers/cpu/frame_ring.h"
#include "zem/layers/cpu/zemeffect.h"

namespace zem {

// The weighted sum of the last frames of a stream. The first row of the second input has the
// weights, the oldest frame's first; until all frames have come, the last ones aren't used.
class ZEM_API ZEMFrameSmooth : public ZEMEffectLayer {
 public:
  ZEMErrorCode_ ClearCalcCache() override;

  virtual uint32_t get_frame_len() const { return frame_len_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
  // Adds a frame to the stream. One of another size begins a new stream.
  const FrameRing& Remember(const ZEMBuffFp32Proxy& frame);

 private:
  int frame_len_ = 0;
  FrameRing ring_;
};

}  // namespace zem
