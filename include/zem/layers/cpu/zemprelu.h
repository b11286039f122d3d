#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// Negative elements are multiplied by their channel's slope, or by the only one.
class ZEM_API ZEMPReLU : public ZEMPointwiseLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

  int num_slope() const { return num_slope_; }
  void set_num_slope(int count) { num_slope_ = count; }
  std::shared_ptr<float> slope_data() const { return slope_data_; }
  void set_slope_data(const std::shared_ptr<float>& slopes) { slope_data_ = slopes; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const override;
  void Row(const float* in, float* out, int width, int channel) const override;
  LayerStats WorkPerElement() const override { return {.cmp_cnt = 1, .mul_cnt = 1}; }

  int num_slope_ = 0;
  std::shared_ptr<float> slope_data_;
};

}  // namespace zem
