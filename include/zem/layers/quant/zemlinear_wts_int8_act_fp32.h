#pragma once

#include "zem/core/large_vector.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/layers/cpu/zemlinear.h"

namespace zem {

// Floats in and out; the weights stay int8 codes, with a factor for each output. Reads the first
// row of every plane.
class ZEM_API ZEMLinearWtsInt8ActFp32 : public ZEMLinear {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;
  bool is_support_wts_int8_act_fp32_quantize() override { return true; }

 protected:
  LogPlace log_place() const override;
  // Zeros behind the codes, for kernels that read whole registers.
  static constexpr int kSpareCodes = 64;

  // All is checked and prepared. Other forms replace this.
  virtual void ComputeFromCodes(ZEMRTResource& rt, const ZEMBuffFp32Proxy& in,
                                const ZEMBuffFp32Proxy& out);

  LargeVector<int8_t> weight_int8_;  // a row for each output
};

}  // namespace zem
