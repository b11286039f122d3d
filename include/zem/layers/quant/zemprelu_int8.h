#pragma once

#include "zem/layers/cpu/zemprelu.h"
#include "zem/layers/quant/int8_pointwise.h"

namespace zem {

// In a file of int8 weights the slopes are codes of the first weight scale.
class ZEM_API ZEMPReLUINT8 : public Int8Pointwise<ZEMPReLU> {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

 protected:
  LogPlace log_place() const override;
  int TableCount() const override { return num_slope_; }
};

}  // namespace zem
