/*
 * Runs the LSTM's steps in an AVX kernel, called with a direction and a pointer to the state.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemlstm.h"

namespace zem {

class ZEM_API ZEMLstmAVX : public AvxStepsForm<ZEMLstmAVX, ZEMLstm> {
 public:
  void RunStepsAvx(int direction, const RecurrentSteps& steps, float* state);

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
