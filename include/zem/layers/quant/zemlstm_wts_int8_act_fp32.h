#pragma once

#include "zem/layers/cpu/zemlstm.h"
#include "zem/layers/quant/recurrent_factors.h"

namespace zem {

// The weights stay int8 codes, with two factors for each unit: of its input weights and of its
// recurrent ones. Both directions have the same factors.
class ZEM_API ZEMLstmWtsInt8ActFp32 : public ZEMLstm {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  bool is_support_wts_int8_act_fp32_quantize() override { return true; }

 protected:
  LogPlace log_place() const override;
  void RunSteps(int direction, const RecurrentSteps& steps, float* state) override;

  std::vector<RecurrentWeights<int8_t>> codes_;  // of each direction
  RecurrentFactors factors_;
};

}  // namespace zem
