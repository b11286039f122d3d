#pragma once

#include "zem/layers/cpu/zemcomposite.h"
#include "zem/layers/cpu/zemfilternorm.h"
#include "zem/layers/cpu/zemframesmooth.h"

namespace zem {

// Smoothes a matte in time, then in space.
class ZEM_API ZEMFrameSmoothFN : public ZEMCompositeLayer {
 public:
  std::shared_ptr<ZEMFrameSmooth> framesmooth() const { return framesmooth_; }
  std::shared_ptr<ZEMFilterNorm> filternorm() const { return filternorm_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  virtual ZEMErrorCode_ CreateHelperFrameSmooth(std::shared_ptr<ZEMFrameSmooth>& layer) {
    return Make(layer);
  }
  virtual ZEMErrorCode_ CreateHelperFilterNorm(std::shared_ptr<ZEMFilterNorm>& layer) {
    return Make(layer);
  }

 private:
  std::shared_ptr<ZEMFrameSmooth> framesmooth_;
  std::shared_ptr<ZEMFilterNorm> filternorm_;
};

}  // namespace zem
