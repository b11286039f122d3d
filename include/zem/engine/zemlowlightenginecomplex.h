#pragma once

#include "zem/engine/zemenginecomplex.h"

namespace zem {

// Brightens dark video on the direct side of a complex context.
class ZEM_API ZEMLowlightEngineComplex : public ZEMEngineComplex {
 public:
  ZEMLowlightEngineComplex(ZEMContextInterface* ctx, int width, int height, int setting_a,
                           int setting_b, ZEMRunningMode_ mode);

  ZEMErrorCode_ CreateEngine(ZEMContextInterface* ctx, bool direct, ZEMEngine** out) override;
  ZEMErrorCode_ WarmUpLooperEngine() override;

 private:
  int width_;
  int height_;
  int setting_a_;
  int setting_b_;
  ZEMRunningMode_ mode_;
};

}  // namespace zem
