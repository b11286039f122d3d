#pragma once

#include "zem/engine/zemenginecomplex.h"

namespace zem {

// Denoises video on one or both sides of a complex context.
class ZEM_API ZEMVideoDenoiseEngineComplex : public ZEMEngineComplex {
 public:
  enum Sides : int32_t { kBoth = 0, kLooperOnly = 1, kDirectOnly = 2 };

  ZEMVideoDenoiseEngineComplex(ZEMContextInterface* ctx, int width, int height, int level,
                               ZEMRunningMode_ looper_mode, ZEMRunningMode_ direct_mode,
                               bool use_v2, bool synchronous, int sides);

  ZEMErrorCode_ CreateEngine(ZEMContextInterface* ctx, bool direct, ZEMEngine** out) override;
  ZEMErrorCode_ WarmUpLooperEngine() override;

 private:
  int width_;
  int height_;
  int level_;
  ZEMRunningMode_ looper_mode_;
  ZEMRunningMode_ direct_mode_;
  bool use_v2_;
  int sides_;
};

}  // namespace zem
