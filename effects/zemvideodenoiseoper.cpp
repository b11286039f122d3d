/*
 * Stands between the engine and a denoiser implementation. Init makes one through the virtual
 * CreateImpl, so a subclass changes the algorithm by overriding that alone; the other methods
 * forward to it.
 */
#include "zem/effects/zemvideodenoiseoper.h"

#include <utility>

#include "effects/video_engines.h"

namespace zem {

std::shared_ptr<ZEMVideoDenoiseImpl> ZEMVideoDenoiseOper::CreateImpl() {
  return std::make_shared<ZEMVideoDenoiseImpl>();
}

ZEMErrorCode_ ZEMVideoDenoiseOper::Init(ZEMContextInterface* ctx, int width, int height,
                                        int level) {
  // Kept because ClearCalcCache gets no resource and must ask the context for it, so the context
  // has to outlive this operator's use.
  ctx_ = ctx;
  const std::shared_ptr<ZEMRTResource> resource = ResourceOf(ctx);
  std::shared_ptr<ZEMVideoDenoiseImpl> impl = CreateImpl();
  const ZEMErrorCode_ code = resource ? impl->Init(resource, width, height, level) : ZEM_FAILED;
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, "zem.ZEMVideoDenoiseOper", "init failed, ret:%d", code);
    return code;
  }
  // Reached only on success: a failed Init leaves impl_ as it was.
  impl_ = std::move(impl);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMVideoDenoiseOper::Process(std::shared_ptr<ZEMRTResource> resource,
                                           uint8_t* frame) {
  // Before a successful Init there is nothing to forward to, and the caller gets ZEM_NOT_INITED.
  return impl_ ? impl_->Process(std::move(resource), frame) : ZEM_NOT_INITED;
}

ZEMErrorCode_ ZEMVideoDenoiseOper::ClearCalcCache() {
  return impl_ ? impl_->ClearCalcCache(ResourceOf(ctx_)) : ZEM_NOT_INITED;
}

std::shared_ptr<ZEMVideoDenoiseImpl> ZEMVideoDenoiseOper_V2::CreateImpl() {
  return std::make_shared<ZEMVideoDenoiseImpl_V2>();
}

}  // namespace zem
