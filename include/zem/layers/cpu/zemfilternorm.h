#pragma once

#include "zem/layers/cpu/zemfilter.h"

namespace zem {

// A filter whose sums are then stretched, from between two bounds to between 0 and 255.
class ZEM_API ZEMFilterNorm : public ZEMFilter {
 public:
  virtual float get_upper() const { return bounds_.upper; }
  virtual float get_lower() const { return bounds_.lower; }
  const MatteBounds& bounds() const { return bounds_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;

 private:
  MatteBounds bounds_;
};

}  // namespace zem
