/*
 * C entry points for the video denoiser. ZEMVideoDenoiseEngineCreate takes one running mode and,
 * on a complex context, starts only the side that suits it; ZEMVideoDenoiseEngineComplexCreate
 * takes a mode for each side and starts both. Whichever way an engine was made, processing and
 * destruction take the same opaque pointer.
 */
#include "effects/video_engines.h"
#include "engine/with_engine.h"
#include "zem/core/zempublicfunc.h"
#include "zem/engine/zemcontext.h"
#include "zem/engine/zemvideodenoiseenginecomplex.h"

using namespace zem;

namespace {

constexpr char kTag[] = "zem.ZEMVideoDenoiseEngineWrapper";

// The size is checked here too: a complex engine keeps to itself what became of its sides.
ZEMErrorCode_ CreateComplex(ZEMContextInterface* ctx, int width, int height, int level,
                            ZEMRunningMode_ looper_mode, ZEMRunningMode_ direct_mode, bool use_v2,
                            bool synchronous, int sides, void** engine) {
  if (const ZEMErrorCode_ code = CheckFrameSize(kTag, width, height)) return code;
  // Only an engine with nothing but a direct side is held to this check; with kLooperOnly or kBoth
  // it is passed over.
  if (sides == ZEMVideoDenoiseEngineComplex::kDirectOnly) {
    if (const ZEMErrorCode_ code = CheckDirectSide(kTag, ctx)) return code;
  }
  const ZEMErrorCode_ code =
      StartComplexEngine(new ZEMVideoDenoiseEngineComplex(ctx, width, height, level, looper_mode,
                                                          direct_mode, use_v2, synchronous, sides),
                         engine);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "init the cpx_engine failed, ret:%d", code);
  return code;
}

}  // namespace

ZEMErrorCode_ ZEMVideoDenoiseEngineCreate(void* ctx, int width, int height, int level,
                                          ZEMRunningMode_ running_mode, bool use_v2,
                                          void** engine) {
  // Both pointers are used inside the lambda, so they are tested first.
  if (!ctx || !engine) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    auto* context = static_cast<ZEMContextInterface*>(ctx);
    if (context->GetContextType() == ZEM_HANDLE_COMPLEX_CONTEXT) {
      // A GPU mode goes to the looper side and any other to the direct side. The side left out
      // gets kUnknownRunningMode, and sides tells the engine not to expect it. Both calls ask for
      // a synchronous engine.
      if (IsGpuRunningMode(running_mode)) {
        return CreateComplex(context, width, height, level, running_mode, kUnknownRunningMode,
                             use_v2, true, ZEMVideoDenoiseEngineComplex::kLooperOnly, engine);
      }
      return CreateComplex(context, width, height, level, kUnknownRunningMode, running_mode, use_v2,
                           true, ZEMVideoDenoiseEngineComplex::kDirectOnly, engine);
    }
    // The factory fills a ZEMEngine*, which is turned into a ZEMEngineInterface* before being
    // stored as void*, since that is the type the processing call works with. On failure *engine
    // isn't written.
    ZEMEngine* made = nullptr;
    const ZEMErrorCode_ code =
        CreateZEMVideoDenoiseEngine(context, width, height, level, running_mode, &made, use_v2);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "create video denoise engine failed, ret:%d", code);
      return code;
    }
    *engine = static_cast<ZEMEngineInterface*>(made);
    return ZEM_OK;
  });
}

ZEMErrorCode_ ZEMVideoDenoiseEngineComplexCreate(void* ctx, int width, int height, int level,
                                                 ZEMRunningMode_ looper_mode,
                                                 ZEMRunningMode_ direct_mode, bool use_v2,
                                                 bool synchronous, void** engine) {
  if (!ctx || !engine) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    // Unlike the call above, this one passes on the caller's choice of synchronous and doesn't ask
    // for the context's type, so ctx must already be one that a complex engine can use.
    return CreateComplex(static_cast<ZEMContextInterface*>(ctx), width, height, level, looper_mode,
                         direct_mode, use_v2, synchronous, ZEMVideoDenoiseEngineComplex::kBoth,
                         engine);
  });
}

ZEMErrorCode_ ZEMVideoDenoiseDoProcessInplace(void* engine, void** frames) {
  // The frame is changed where it lies, so there is no output argument.
  return WithEngine(engine, [&](ZEMEngineInterface& e) { return e.DoProcessInplace(frames); });
}

ZEMErrorCode_ ZEMVideoDenoiseEngineDestroy(void* engine) { return DestroyVideoEngine(engine); }
