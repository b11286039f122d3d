#pragma once

#include "zem/effects/zemvideodenoiseoper.h"

// The denoisers of running mode 2. Without AVX2 a frame goes to the parent, on the same planes.
namespace zem {

class ZEM_API ZEMVideoDenoiseImplAVX : public ZEMVideoDenoiseImpl {
 public:
  ZEMErrorCode_ Process(std::shared_ptr<ZEMRTResource> resource, uint8_t* frame) override;
};

class ZEM_API ZEMVideoDenoiseImplAVX_V2 : public ZEMVideoDenoiseImpl_V2 {
 public:
  ZEMErrorCode_ Process(std::shared_ptr<ZEMRTResource> resource, uint8_t* frame) override;
};

class ZEM_API ZEMVideoDenoiseOperAVX : public ZEMVideoDenoiseOper {
 public:
  std::shared_ptr<ZEMVideoDenoiseImpl> CreateImpl() override;
};

class ZEM_API ZEMVideoDenoiseOperAVX_V2 : public ZEMVideoDenoiseOper_V2 {
 public:
  std::shared_ptr<ZEMVideoDenoiseImpl> CreateImpl() override;
};

}  // namespace zem
