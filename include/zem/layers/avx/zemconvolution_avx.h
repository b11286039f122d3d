#pragma once

#include "zem/layers/cpu/zemconvolution.h"

namespace zem {

struct ConvForms;
struct ConvGeometry;

// Every run asks the table of layers/avx/conv_rules.cpp for the routine that fits its frame.
class ZEM_API ZEMConvolutionAVX : public ZEMConvolution {
 public:
  ZEMConvolutionAVX();
  ~ZEMConvolutionAVX() override;

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ Clear() override;

  ConvGeometry geometry() const;

 private:
  bool TakesPlainRoad(const ZEMTensor& input) const;
  void RunRoutine(ZEMRTResource& rt, const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out);

  std::unique_ptr<ConvForms> forms_;
};

}  // namespace zem
