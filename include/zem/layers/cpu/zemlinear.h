#pragma once

#include <vector>

#include "zem/core/zembuff_proxy.h"
#include "zem/net/zemlayer.h"

namespace zem {

// Fully connected: every row of num_input values becomes one of num_output values. The base of its
// other forms: they share the parameters, the weights' order and PrepareLinear, and replace
// Compute or, with other weights, Forward.
class ZEM_API ZEMLinear : public ZEMLayer {
 public:
  ~ZEMLinear() override { DropWeights(); }
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ CalcLayerGflops(std::shared_ptr<ZEMRTResource> rt, Tensors& inputs,
                                Tensors& outputs, LayerStats& stats) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

  int num_input() const { return num_input_; }
  int num_output() const { return num_output_; }
  // num_output rows of num_input floats, and zeros up to the next multiple of 8 and 8 more, for
  // kernels that read them in eights.
  std::vector<float>& weight() { return weight_; }
  std::vector<float>& bias() { return bias_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  void DropWeights();
  virtual LogPlace log_place() const;
  virtual void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out);

  // Both log what they miss.
  ZEMErrorCode_ CheckWeights() const;
  ZEMErrorCode_ CheckInput(const ZEMTensor& input, LogPlace place) const;
  // All that a form does before it computes, in its own data type: checks the input, sizes the
  // output and, unless shape_only, gives the buffers.
  ZEMErrorCode_ PrepareLinear(std::shared_ptr<ZEMRTResource> rt, bool shape_only, ZEMDataType_ type,
                              Tensors& inputs, Tensors& outputs, std::shared_ptr<ZEMBuff>& in_buff,
                              std::shared_ptr<ZEMBuff>& out_buff, LogPlace place);

  int num_input_ = 0;
  int num_output_ = 0;
  std::vector<float> weight_;
  std::vector<float> bias_;
  bool has_bias_ = true;
};

}  // namespace zem
