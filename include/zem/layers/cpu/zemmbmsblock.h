#pragma once

#include "zem/layers/cpu/zemcomposite.h"
#include "zem/layers/cpu/zemconcat.h"
#include "zem/layers/cpu/zemconvolution.h"
#include "zem/layers/cpu/zemprelu.h"

namespace zem {

// Two branches of a convolution and a PReLU, whose results are joined along the channels. The keys
// of the second branch begin with M_. Meant for depthwise convolutions of 3x3 and 5x5. Only JSON
// descriptions have it.
class ZEM_API ZEMMBMSBlock : public ZEMCompositeLayer {
 public:
  std::shared_ptr<ZEMConvolution> dwconv3_3() const { return dwconv3_3_; }
  std::shared_ptr<ZEMConvolution> dwconv5_5() const { return dwconv5_5_; }
  std::shared_ptr<ZEMPReLU> prelu3_3() const { return prelu3_3_; }
  std::shared_ptr<ZEMPReLU> prelu5_5() const { return prelu5_5_; }
  std::shared_ptr<ZEMConcat> concat() const { return concat_; }

 protected:
  // Other forms of the layer choose their inner classes here.
  virtual ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) {
    return Make(conv);
  }
  virtual ZEMErrorCode_ CreateHelperPReLU(std::shared_ptr<ZEMPReLU>& prelu) { return Make(prelu); }
  virtual ZEMErrorCode_ CreateHelperConcat(std::shared_ptr<ZEMConcat>& concat) {
    return Make(concat);
  }

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;

  std::shared_ptr<ZEMConvolution> dwconv3_3_;
  std::shared_ptr<ZEMConvolution> dwconv5_5_;
  std::shared_ptr<ZEMPReLU> prelu3_3_;
  std::shared_ptr<ZEMPReLU> prelu5_5_;
  std::shared_ptr<ZEMConcat> concat_;
};

}  // namespace zem
