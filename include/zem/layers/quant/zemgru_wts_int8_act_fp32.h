#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemgru.h"
#include "zem/layers/quant/recurrent_factors.h"

namespace zem {

// The weights stay int8 codes, with two factors for each unit: of its input weights and of its
// recurrent ones. It always computes the default form, with tanh.
class ZEM_API ZEMGruWtsInt8ActFp32 : public WithResource<ZEMGRU> {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  bool is_support_wts_int8_act_fp32_quantize() override { return true; }

 protected:
  LogPlace log_place() const override;
  void RunSteps(const RecurrentSteps& steps, float* state) override;

  RecurrentWeights<int8_t> codes_;
  RecurrentFactors factors_;
};

}  // namespace zem
