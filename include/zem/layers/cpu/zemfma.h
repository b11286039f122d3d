#pragma once

#include <vector>

#include "zem/core/large_vector.h"
#include "zem/layers/cpu/zemsameshape.h"

namespace zem {

// x times a factor of its own, plus an addend of its own.
class ZEM_API ZEMFma : public ZEMSameShapeLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const override;
  void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) override;

  int total_ = 0;               // the length of both lists
  LargeVector<float> factors_;  // in the order of the elements, without padding
  LargeVector<float> addends_;
};

}  // namespace zem
