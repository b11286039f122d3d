/*
 * C entry points to create, run and destroy a low-light engine through an opaque pointer. Creation
 * splits on the kind of context: a complex one gets a complex engine, any other the plain engine
 * from the factory. Processing then goes through ZEMEngineInterface and needn't know which of the
 * two it was given.
 */
#include "effects/video_engines.h"
#include "engine/with_engine.h"
#include "zem/engine/zemcontext.h"
#include "zem/engine/zemlowlightenginecomplex.h"

using namespace zem;

namespace {

constexpr char kTag[] = "zem.ZEMLowlightEngineWrapper";

// The size is checked here too: a complex engine keeps to itself what became of its sides.
ZEMErrorCode_ CreateComplex(ZEMContextInterface* ctx, int width, int height, int setting_a,
                            int setting_b, ZEMRunningMode_ mode, void** engine) {
  if (const ZEMErrorCode_ code = CheckFrameSize(kTag, width, height)) return code;
  // Both checks come before the engine is allocated, so a refusal has nothing to undo.
  if (const ZEMErrorCode_ code = CheckDirectSide(kTag, ctx)) return code;
  const ZEMErrorCode_ code = StartComplexEngine(
      new ZEMLowlightEngineComplex(ctx, width, height, setting_a, setting_b, mode), engine);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "init lowlight engine failed");
  return code;
}

}  // namespace

ZEMErrorCode_ ZEMLowlightEngineCreate(void* ctx, int width, int height, int setting_a,
                                      int setting_b, ZEMRunningMode_ running_mode, void** engine) {
  // Tested ahead of the lambda, which calls through ctx and writes through engine.
  if (!ctx || !engine) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    auto* context = static_cast<ZEMContextInterface*>(ctx);
    if (context->GetContextType() == ZEM_HANDLE_COMPLEX_CONTEXT) {
      return CreateComplex(context, width, height, setting_a, setting_b, running_mode, engine);
    }
    // Creation needs a ZEMEngine*, but a void* forgets its type. The result is therefore turned
    // into a ZEMEngineInterface* before it is stored, the type that processing works with, and
    // stored only on success.
    ZEMEngine* made = nullptr;
    const ZEMErrorCode_ code =
        CreateZEMLowlightEngine(context, width, height, setting_a, setting_b, running_mode, &made);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "create lowlight engine failed, ret:%d", code);
      return code;
    }
    *engine = static_cast<ZEMEngineInterface*>(made);
    return ZEM_OK;
  });
}

ZEMErrorCode_ ZEMLowlightEngineDoProcess(void* engine, void** inputs, void** outputs) {
  return WithEngine(engine, [&](ZEMEngineInterface& e) { return e.DoProcess(inputs, outputs); });
}

ZEMErrorCode_ ZEMLowlightEngineDestroy(void* engine) { return DestroyVideoEngine(engine); }
