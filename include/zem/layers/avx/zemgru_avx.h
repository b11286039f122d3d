/*
 * Runs the GRU's steps in an AVX kernel that works on the caller's state through a pointer.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemgru.h"

namespace zem {

class ZEM_API ZEMGruAVX : public AvxStepsForm<ZEMGruAVX, ZEMGRU> {
 public:
  void RunStepsAvx(const RecurrentSteps& steps, float* state);

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
