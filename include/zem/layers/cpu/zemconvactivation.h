#pragma once

#include "zem/layers/cpu/zemclip.h"
#include "zem/layers/cpu/zemcomposite.h"
#include "zem/layers/cpu/zemconvolution.h"
#include "zem/layers/cpu/zemprelu.h"

namespace zem {

// A convolution, then "Clip" or "PReLU" in place; any other activation type is none. Only JSON
// descriptions have it.
class ZEM_API ZEMConvActivation : public ZEMCompositeLayer {
 public:
  ZEMErrorCode_ CalcLayerGflops(std::shared_ptr<ZEMRTResource> rt, Tensors& inputs,
                                Tensors& outputs, LayerStats& stats) override;
  std::string Describe() const override { return conv_ ? conv_->Describe() : ""; }

  std::string activation_type() const { return activation_type_; }
  std::shared_ptr<ZEMConvolution> conv() const { return conv_; }
  std::shared_ptr<ZEMClip> clip() const { return clip_; }
  std::shared_ptr<ZEMPReLU> prelu() const { return prelu_; }

 protected:
  // Other forms of the layer choose their inner classes here.
  virtual ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) {
    return Make(conv);
  }
  virtual ZEMErrorCode_ CreateHelperClip(std::shared_ptr<ZEMClip>& clip) { return Make(clip); }
  virtual ZEMErrorCode_ CreateHelperPReLU(std::shared_ptr<ZEMPReLU>& prelu) { return Make(prelu); }

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;

  std::shared_ptr<ZEMConvolution> conv_;
  std::shared_ptr<ZEMClip> clip_;  // at most one of these two
  std::shared_ptr<ZEMPReLU> prelu_;
  std::string activation_type_;
};

}  // namespace zem
