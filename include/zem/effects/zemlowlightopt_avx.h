#pragma once

#include "zem/effects/zemlowlightopt.h"

namespace zem {

// Running mode 2: heeds the strength and never asks the detector. Without AVX2 it is its parent.
class ZEM_API ZEMLowLightImplAVX : public ZEMLowLightImpl {
 public:
  ZEMErrorCode_ Process(std::shared_ptr<ZEMRTResource> resource, void** inputs, void** outputs,
                        float strength) override;
};

class ZEM_API ZEMLowLightOperAVX : public ZEMLowLightOper {
 public:
  std::shared_ptr<ZEMLowLightImpl> CreateImpl() override;
};

}  // namespace zem
