/*
 * Keeps a kernel's size, 3 x 3 by default, with its weights, and gives them out singly or bundled
 * as FilterTaps.
 */
#pragma once

#include "zem/layers/cpu/zemeffect.h"

namespace zem {

// A small kernel of weights over channel 0, with mirrored taps at the borders.
class ZEM_API ZEMFilter : public ZEMEffectLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

  virtual uint32_t get_kernel_w() const { return kernel_w_; }
  virtual uint32_t get_kernel_h() const { return kernel_h_; }
  virtual std::shared_ptr<float> get_weight() const { return weights_; }
  // Reads the fields themselves, so overriding the virtual getters doesn't change it; the weights
  // go in as a bare pointer, null while weights_ is empty.
  FilterTaps taps() const { return {kernel_w_, kernel_h_, weights_.get()}; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
  ParamReader& ReadKernelSize(ParamReader& reader);

 private:
  int kernel_w_ = 3;
  int kernel_h_ = 3;
  // Shared with callers of get_weight, whose copies keep the array alive.
  std::shared_ptr<float> weights_;
};

}  // namespace zem
