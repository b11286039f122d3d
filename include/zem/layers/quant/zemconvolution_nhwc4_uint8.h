#pragma once

#include "zem/core/large_vector.h"
#include "zem/layers/cpu/zemconvolution.h"
#include "zem/layers/quant/pair_convolution.h"
#include "zem/layers/quant/uint8_form.h"

namespace zem {

// uint8 codes with zero points, int8 weights with a step for each output channel, int32 biases.
// Only layers of one group run.
class ZEM_API ZEMConvolutionNhwc4UInt8 : public Uint8Form<ZEMConvolution> {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 protected:
  enum ConvKind : int32_t { kOneGroup = 0, kDepthwise = 2, kOtherKind = 3 };

  virtual LogPlace log_place() const;
  // All is checked and prepared; the views have their scales and zero points. Other forms replace
  // this.
  virtual void ComputeCodes(ZEMRTResource& rt, const ZEMBuffNhwc4UInt8Proxy& in,
                            const ZEMBuffNhwc4UInt8Proxy& out);

  int32_t least_sum_ = INT32_MIN;  // 0 makes a ReLU
  int input_channel_ = 0;
  ConvKind conv_kind_ = kOtherKind;
  LargeVector<int8_t> weight_int8_;  // in the order of the file
  // Of each output channel, padded with zeros to a multiple of 8.
  std::vector<int32_t> bias_int32_;
  std::vector<float> requant_scale_;
  PairConvolution core_;

 private:
  void ArrangeWeights();
};

}  // namespace zem
