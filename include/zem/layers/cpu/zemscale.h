/*
 * Holds the numbers of a linear map for each channel, which callers can also put in through the
 * setters instead of a weights stream.
 */
#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// x times a factor of the channel, plus an addend of the channel.
class ZEM_API ZEMScale : public ZEMPointwiseLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

  std::shared_ptr<float> scale() const { return scale_; }
  // Replaces only the pointer and shares the caller's array. An array of another length needs
  // set_input_channel_cnt too, as the pointer carries no length.
  void set_scale(std::shared_ptr<float> scale) { scale_ = std::move(scale); }
  std::shared_ptr<float> bias() const { return bias_; }
  void set_bias(std::shared_ptr<float> bias) { bias_ = std::move(bias); }
  int input_channel_cnt() const { return input_channel_cnt_; }
  void set_input_channel_cnt(int count) { input_channel_cnt_ = count; }
  bool has_bias() const { return has_bias_; }
  void set_has_bias(bool has_bias) { has_bias_ = has_bias; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const override;
  void Row(const float* in, float* out, int width, int channel) const override;
  // The flag counts as a number: 1 addition for each element with a bias, 0 without.
  LayerStats WorkPerElement() const override { return {.add_cnt = has_bias_, .mul_cnt = 1}; }

  std::shared_ptr<float> scale_;
  std::shared_ptr<float> bias_;
  int input_channel_cnt_ = 0;  // the length of both arrays
  bool has_bias_ = false;
};

}  // namespace zem
