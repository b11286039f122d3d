#pragma once

#include "zem/core/large_vector.h"
#include "zem/layers/cpu/zemlinear.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// Sums products of codes in int32; the weights have a scale for each output. Reads the first row of
// every plane. In a dynamic net it measures its output's scale in every request.
class ZEM_API ZEMLinearINT8 : public Int8Form<ZEMLinear> {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;
  bool is_support_dynamic_quantize() override { return true; }

 protected:
  LogPlace log_place() const override;
  // Zeros behind the codes, for kernels that read whole registers.
  static constexpr int kSpareCodes = 64;

  // All is checked and prepared, and input_scale_ is up to date. In a dynamic net this sets
  // output_scale_[0]. Other forms replace it.
  virtual void ComputeCodes(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                            const ZEMBuffInt8Proxy& out);

  LargeVector<int8_t> weight_int8_;  // a row for each output
  std::vector<int32_t> bias_int32_;  // for static nets; dynamic ones add bias_

 private:
  ZEMErrorCode_ ReadCodes(std::istream& weights);
};

}  // namespace zem
