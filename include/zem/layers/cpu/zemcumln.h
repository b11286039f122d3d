#pragma once

#include <vector>

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// Normalises every step of a stream by the mean and the variance of all values up to it, those of
// earlier calls included. A step is a row, a column or a single position, through all channels.
// Only JSON descriptions say which.
class ZEM_API ZEMCumLN : public ZEMPlanarLayer {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ ClearCalcCache() override;

 protected:
  enum Step { kPosition = 0, kColumn = 1, kRow = 2 };

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;

  int cumsum_axis_ = 0;  // that the stream runs along
  Step step_ = kPosition;

 private:
  // Turns the sums of each step's values and of their squares into the mean and the deviation of
  // all values up to it.
  void Accumulate(int64_t values_per_step);

  // Of the stream. After some hours a float would have no room for another step.
  double sum_ = 0;
  double square_sum_ = 0;
  int64_t step_cnt_ = 0;
  std::vector<float> mean_;  // one for every step of the running Forward
  std::vector<float> deviation_;
};

}  // namespace zem
