#pragma once

#include <array>
#include <vector>

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// Multiplies complex values by a 2 x 2 matrix of the channel and adds a complex number. The real
// parts are the first half of the channels, the imaginary ones the second.
class ZEM_API ZEMCplxBN : public ZEMPlanarLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

 protected:
  // Which part of the input counts how much in which part of the output, then what is added.
  enum Factor { kRealToReal, kImagToReal, kRealToImag, kImagToImag, kReal, kImag, kFactorCount };

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;

  std::array<std::vector<float>, kFactorCount> factors_;  // each has one for every complex channel
  int middle_num_ = 0;
};

}  // namespace zem
