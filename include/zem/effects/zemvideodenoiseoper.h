#pragma once

#include <memory>

#include "zem/effects/zemvideodenoiseimpl.h"

namespace zem {

class ZEMContextInterface;

// Owns the denoiser of one back-end. Other back-ends replace CreateImpl.
class ZEM_API ZEMVideoDenoiseOper {
 public:
  virtual ~ZEMVideoDenoiseOper() = default;
  virtual std::shared_ptr<ZEMVideoDenoiseImpl> CreateImpl();

  // 18 on a context without a run-time resource.
  ZEMErrorCode_ Init(ZEMContextInterface* ctx, int width, int height, int level);
  // 5 before Init has succeeded.
  ZEMErrorCode_ Process(std::shared_ptr<ZEMRTResource> resource, uint8_t* frame);
  ZEMErrorCode_ ClearCalcCache();

 private:
  std::shared_ptr<ZEMVideoDenoiseImpl> impl_;
  ZEMContextInterface* ctx_ = nullptr;
};

class ZEM_API ZEMVideoDenoiseOper_V2 : public ZEMVideoDenoiseOper {
 public:
  std::shared_ptr<ZEMVideoDenoiseImpl> CreateImpl() override;
};

}  // namespace zem
