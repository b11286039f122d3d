#pragma once

#include <vector>

#include "zem/layers/cpu/zemsameshape.h"

namespace zem {

// Makes a probability distribution of the channels of every position.
class ZEM_API ZEMSoftmax : public ZEMSameShapeLayer {
 public:
  bool approximate() const { return approximate_; }
  void set_approximate(bool approximate) { approximate_ = approximate; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) override;
  LayerStats WorkPerElement() const override { return {.add_cnt = 1, .mul_cnt = 1, .func_cnt = 1}; }

  bool approximate_ = false;  // faster forms may estimate the exponentials
  std::vector<float> row_;    // the maxima, then the sums of one row's positions
};

}  // namespace zem
