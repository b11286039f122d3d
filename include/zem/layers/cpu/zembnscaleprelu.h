#pragma once

#include "zem/layers/cpu/zemprelu.h"
#include "zem/layers/cpu/zemtorchbn.h"

namespace zem {

// Batch normalisation, then a scale and a PReLU in place.
class ZEM_API ZEMBnScalePReLU : public ZEMCompositeLayer {
 public:
  std::shared_ptr<ZEMTorchBn> torchbn() const { return torchbn_; }
  std::shared_ptr<ZEMScale> scale() const { return scale_; }
  std::shared_ptr<ZEMPReLU> prelu() const { return prelu_; }

 protected:
  // Other forms of the layer choose their inner classes here.
  virtual ZEMErrorCode_ CreateHelperBn(std::shared_ptr<ZEMTorchBn>& bn) { return Make(bn); }
  virtual ZEMErrorCode_ CreateHelperScale(std::shared_ptr<ZEMScale>& scale) { return Make(scale); }
  virtual ZEMErrorCode_ CreateHelperPReLU(std::shared_ptr<ZEMPReLU>& prelu) { return Make(prelu); }

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;

  std::shared_ptr<ZEMTorchBn> torchbn_;
  std::shared_ptr<ZEMScale> scale_;
  std::shared_ptr<ZEMPReLU> prelu_;
};

}  // namespace zem
