#pragma once

#include "zem/layers/cpu/zemrecurrent.h"

namespace zem {

struct RecurrentSteps;

// Long short-term memory for one sequence. With two directions, the second begins at the last step
// and its units stand behind the first one's; each carries its own state to the next request.
class ZEM_API ZEMLstm : public ZEMRecurrentLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
  // Runs the steps of one direction and leaves its state as the last one made it. Other forms
  // replace this.
  virtual void RunSteps(int direction, const RecurrentSteps& steps, float* state);

  std::vector<RecurrentWeights<float>> weights_;  // of each direction
};

}  // namespace zem
