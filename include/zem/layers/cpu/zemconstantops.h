#pragma once

#include "zem/layers/cpu/zemsameshape.h"

namespace zem {

// Adds a constant picture to every picture of the batch. Only JSON descriptions give its size.
class ZEM_API ZEMConstantOps : public ZEMSameShapeLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const override;
  void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) override;

  std::shared_ptr<float> data_;  // channel by channel, row by row, without padding
  int data_length_ = 0;
};

}  // namespace zem
