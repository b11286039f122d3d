#pragma once

#include <vector>

#include "zem/layers/cpu/frame_ring.h"
#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// How to mix the last frames of a stream, the newest one included, so that the sum comes closest to
// the newest one. A penalty on the squares of the weights spreads them over frames that are alike.
// The first weight is the oldest frame's; those of frames that haven't come yet are 0.
class ZEM_API ZEMSmoothWeight : public ZEMPlanarLayer {
 public:
  ZEMErrorCode_ ClearCalcCache() override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;

  float punish_ = 1;  // for frames whose values go from 0 to 1
  int frame_len_ = 0;
  FrameRing ring_;

 private:
  void UpdateProducts();
  void FindWeights();

  std::vector<double> products_;  // of all pairs of frames
  std::vector<double> system_;    // the same with the penalty, while it is solved
  std::vector<double> weights_;
};

}  // namespace zem
