#pragma once

#include "zem/layers/cpu/zemclip.h"
#include "zem/layers/cpu/zemcomposite.h"
#include "zem/layers/cpu/zemconvolution.h"
#include "zem/layers/cpu/zemprelu.h"

namespace zem {

// A convolution, "PReLU" or "Clip", and a second convolution, whose keys begin with M_. Meant for a
// depthwise and a 1x1 convolution. Only JSON descriptions have it.
class ZEM_API ZEMSeparableConv : public ZEMCompositeLayer {
 public:
  std::string activation_type() const { return activation_type_; }
  std::shared_ptr<ZEMConvolution> dwconv() const { return dwconv_; }
  std::shared_ptr<ZEMConvolution> ptconv() const { return ptconv_; }
  std::shared_ptr<ZEMPReLU> prelu() const { return prelu_; }
  std::shared_ptr<ZEMClip> clip() const { return clip_; }

 protected:
  // Other forms of the layer choose their inner classes here.
  virtual ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) {
    return Make(conv);
  }
  virtual ZEMErrorCode_ CreateHelperPReLU(std::shared_ptr<ZEMPReLU>& prelu) { return Make(prelu); }
  virtual ZEMErrorCode_ CreateHelperClip(std::shared_ptr<ZEMClip>& clip) { return Make(clip); }

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;

  std::shared_ptr<ZEMConvolution> dwconv_;
  std::shared_ptr<ZEMConvolution> ptconv_;
  std::shared_ptr<ZEMPReLU> prelu_;  // one of these two
  std::shared_ptr<ZEMClip> clip_;
  std::string activation_type_;
};

}  // namespace zem
