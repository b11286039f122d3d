/*
 * Checks frame sizes and contexts for the video engines, resolves their running mode, and starts
 * and destroys the engines behind the host's handles.
 */
#include "effects/video_engines.h"

#include <cstdint>

#include "engine/with_engine.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemrtresource.h"
#include "zem/core/zemutils.h"
#include "zem/engine/zemcontext_complex.h"
#include "zem/engine/zemenginecomplex.h"

namespace zem {

// The product is a double, so large sides don't overflow it: 40000 x 40000 gives 2.4e9, above
// INT32_MAX, and is refused.
ZEMErrorCode_ CheckFrameSize(LogPlace place, int width, int height) {
  if (width >= 1 && height >= 1 && 1.5 * width * height <= INT32_MAX) return ZEM_OK;
  ZEM_LOG_AT(kLogError, place, "the frame size:%dx%d is not legal", width, height);
  return ZEM_INVALID_ARGUMENT;
}

std::shared_ptr<ZEMRTResource> ResourceOf(ZEMContextInterface* ctx) {
  const std::shared_ptr<ZEMRTResourceMgr> manager = ctx->rt_resource_mgr();
  return manager ? manager->rtresource() : nullptr;
}

ZEMRunningMode_ ResolveRunningMode(ZEMContextInterface* ctx, ZEMRunningMode_ mode) {
  return mode == kDefaultFp32 ? GetDefaultRunningMode(ctx) : mode;
}

// The cast isn't checked at run time, so the caller must pass a complex context.
ZEMErrorCode_ CheckDirectSide(LogPlace place, ZEMContextInterface* complex_ctx) {
  if (static_cast<ZEMContextComplex*>(complex_ctx)->direct_ctx()) return ZEM_OK;
  ZEM_LOG_AT(kLogError, place, "the complex context has no direct side for this running mode");
  return ZEM_FAILED;
}

// Writes *handle only on success; otherwise owner destroys the engine and the host's handle stays
// as it was.
ZEMErrorCode_ StartComplexEngine(ZEMEngineComplex* made, void** handle) {
  OwnedEngine owner(made);
  const ZEMErrorCode_ code = made->Initialize();
  if (code == ZEM_OK) *handle = owner.release();
  return code;
}

ZEMErrorCode_ DestroyVideoEngine(void* handle) {
  if (!handle) return DestroyZEMEngine(nullptr);  // which refuses it
  return WithEngine(handle, [](ZEMEngineInterface& engine) { return DestroyZEMEngine(&engine); });
}

}  // namespace zem
