#pragma once

#include "zem/layers/cpu/zemscale.h"
#include "zem/layers/quant/int8_pointwise.h"

namespace zem {

// In a file of int8 weights the factors are codes of the first weight scale, and the addends int32
// in the units of their products with the input's codes.
class ZEM_API ZEMScaleINT8 : public Int8Pointwise<ZEMScale> {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

 protected:
  LogPlace log_place() const override;
  int TableCount() const override { return input_channel_cnt_; }
};

}  // namespace zem
