#pragma once

#include "zem/core/large_vector.h"
#include "zem/layers/cpu/zemconvolution.h"

namespace zem {

struct TapPlaces;

// Floats in and out; the weights stay int8 codes, with a factor for each output channel.
class ZEM_API ZEMConvolutionWtsInt8ActFp32 : public ZEMConvolution {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  bool is_support_wts_int8_act_fp32_quantize() override { return true; }

 protected:
  // Output channels whose weights are floats at a time: with fewer, the sums share too little of
  // what they load.
  static constexpr int kExpanded = 16;

  // All is checked and prepared; `in` has its border.
  void ComputeFromCodes(ZEMRTResource& rt, const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out);

  LargeVector<int8_t> weight_int8_;  // in the order of the file, and kSpareWeights

 private:
  // The same bits by the AVX convolution's dense kernel, which multiplies and adds apart.
  void ComputeAvx(ZEMRTResource& rt, const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out);

  std::shared_ptr<TapPlaces> taps_;
};

}  // namespace zem
