#pragma once

#include "zem/layers/cpu/zemrecurrent.h"

namespace zem {

struct RecurrentSteps;

// Gated recurrent units, in one direction. Every batch item is a sequence of its own.
class ZEM_API ZEMGRU : public ZEMRecurrentLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
  // Runs one batch item's steps and leaves its state as the last one made it. Other forms replace
  // this.
  virtual void RunSteps(const RecurrentSteps& steps, float* state);

  bool reset_first_ = false;        // the reset gate scales the state before its matrix, not after
  bool sigmoid_candidate_ = false;  // instead of tanh
  RecurrentWeights<float> weights_;
};

}  // namespace zem
