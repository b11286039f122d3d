#pragma once

#include "zem/layers/cpu/zemconvolution.h"
#include "zem/layers/cpu/zemrelu.h"
#include "zem/layers/cpu/zemtorchbn.h"

namespace zem {

// A convolution, then batch normalisation, scale and ReLU in place, or as many of them as the type
// string names.
class ZEM_API ZEMConvBnScaleReLU : public ZEMCompositeLayer {
 public:
  ZEMErrorCode_ CalcLayerGflops(std::shared_ptr<ZEMRTResource> rt, Tensors& inputs,
                                Tensors& outputs, LayerStats& stats) override;
  std::string Describe() const override { return conv_ ? conv_->Describe() : ""; }

  std::shared_ptr<ZEMConvolution> conv() const { return conv_; }
  std::shared_ptr<ZEMTorchBn> torchbn() const { return torchbn_; }
  std::shared_ptr<ZEMScale> scale() const { return scale_; }
  std::shared_ptr<ZEMReLU> relu() const { return relu_; }

 protected:
  // Other forms of the layer choose their inner classes here.
  virtual ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) {
    return Make(conv);
  }
  virtual ZEMErrorCode_ CreateHelperBn(std::shared_ptr<ZEMTorchBn>& bn) { return Make(bn); }
  virtual ZEMErrorCode_ CreateHelperScale(std::shared_ptr<ZEMScale>& scale) { return Make(scale); }
  virtual ZEMErrorCode_ CreateHelperReLU(std::shared_ptr<ZEMReLU>& relu) { return Make(relu); }

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;

  std::shared_ptr<ZEMConvolution> conv_;
  std::shared_ptr<ZEMTorchBn> torchbn_;  // the rest only where the type has it
  std::shared_ptr<ZEMScale> scale_;
  std::shared_ptr<ZEMReLU> relu_;
};

}  // namespace zem
