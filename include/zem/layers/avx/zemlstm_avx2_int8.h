#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/quant/zemlstm_int8.h"

namespace zem {

// In a dynamic net an odd code of the input or the state counts as the next even one, unless the
// table says "per_channel" without reduce_range.
class ZEM_API ZEMLstmAVX2INT8 : public AvxStepsForm<ZEMLstmAVX2INT8, ZEMLstmINT8> {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  void RunStepsAvx(int direction, const RecurrentSteps& steps, float* state);

 protected:
  LogPlace log_place() const override;

 private:
  // As CodeMatrix has them.
  struct Packed {
    Packed(const LargeVector<int8_t>& panels, int64_t units, int columns);

    LargeVector<int8_t> codes;
    std::vector<int32_t> compensations;
  };

  std::vector<Packed> input_, recurrent_;  // of each direction
  std::vector<uint8_t> scratch_;
};

}  // namespace zem
