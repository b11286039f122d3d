/*
 * Runs an LSTM with int8 weights and float activations in an AVX2 kernel; it overrides no LoadBin
 * and adds no members.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/quant/zemlstm_wts_int8_act_fp32.h"

namespace zem {

class ZEM_API ZEMLstmAVX2WtsInt8ActFp32
    : public AvxStepsForm<ZEMLstmAVX2WtsInt8ActFp32, ZEMLstmWtsInt8ActFp32> {
 public:
  void RunStepsAvx(int direction, const RecurrentSteps& steps, float* state);

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
