#pragma once

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// The matrix product of two inputs, for every channel of every batch.
class ZEM_API ZEMMatmul : public ZEMPlanarLayer {
 public:
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;

  int axis_num_ = 4;
};

}  // namespace zem
