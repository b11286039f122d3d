#pragma once

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// The mean over the channels, the height, the width or both of these, as a text line has it. What
// it was taken over remains with a size of 1.
class ZEM_API ZEMReduceMean : public ZEMPlanarLayer {
 public:
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;

  bool over_channels_ = false;
  bool over_height_ = true;
  bool over_width_ = true;
};

}  // namespace zem
