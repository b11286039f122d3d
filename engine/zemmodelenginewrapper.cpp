/*
 * C entry points that create a model engine on a context handle and then drive it through an
 * opaque pointer. Creation asks the context for its type and builds a plain engine, one run by a
 * scheduler's workers, or a complex engine with two sides. Context handles are read back from
 * void* as ZEMContextInterface*, and the calls after creation go through WithEngine to
 * ZEMEngineInterface, so callers needn't know which kind they hold.
 */
#include "core/guarded.h"
#include "engine/with_engine.h"
#include "zem/core/zempublicfunc.h"
#include "zem/engine/zemcontext_complex.h"
#include "zem/engine/zemenginewithscheduler.h"
#include "zem/engine/zemmodelenginecomplex.h"
#include "zem/engine/zemscheduler.h"

using namespace zem;

namespace {

constexpr char kTag[] = "zem.zemenginewrapper";

// The cast to the interface comes before the conversion to void*, because a void* keeps only the
// address and must be read back as the type it was made from. The pointer is stored whatever the
// code says.
ZEMErrorCode_ CreateOnPlainContext(ZEMContextInterface* ctx, ZEMModelEngineParam_* param,
                                   void** engine) {
  ZEMEngine* made = nullptr;
  const ZEMErrorCode_ code = CreateZEMModelEngine(ctx, param, &made);
  *engine = static_cast<ZEMEngineInterface*>(made);
  return code;
}

// The engine is handed out even when CreateEngines returns an error, so a failing code can come
// with an engine that the caller has to destroy. The owner ends it only if an exception leaves
// this function first.
ZEMErrorCode_ CreateOnSchedulerContext(ZEMSchedulerContext* ctx, ZEMModelEngineParam_* param,
                                       void** engine) {
  auto* made = new ZEMEngineWithScheduler(ctx);
  OwnedEngine owner(made);  // after an exception it ends the workers' engines on their threads
  const ZEMErrorCode_ code = made->CreateEngines(param);
  *engine = owner.release();
  return code;
}

ZEMErrorCode_ CreateOnComplexContext(ZEMContextComplex* ctx, ZEMModelEngineParam_* param,
                                     void** engine) {
  // GPU modes get a complex engine with param for its looper side, no direct param, and
  // synchronous set. Other modes, and a null param, take the direct side.
  if (param && IsGpuRunningMode(static_cast<ZEMRunningMode_>(param->running_mode))) {
    return ZEMModelEngineComplexCreate(ctx, param, nullptr, true, engine);
  }
  if (!ctx->direct_ctx()) {
    ZEM_LOG(kLogError, kTag, "the complex context has no direct side for this running mode");
    return ZEM_FAILED;
  }
  return CreateOnPlainContext(ctx->direct_ctx(), param, engine);
}

}  // namespace

// The handle is cleared before the guarded part, so a creation that ends in an exception leaves
// null and not an old pointer.
ZEMErrorCode_ ZEMModelEngineCreate(void* ctx, ZEMModelEngineParam_* param, void** engine) {
  if (!ctx || !engine) return ZEM_INVALID_ARGUMENT;
  *engine = nullptr;
  return Guarded(kTag, [&] {
    auto* context = static_cast<ZEMContextInterface*>(ctx);
    switch (context->GetContextType()) {
      case ZEM_HANDLE_SCHEDULER_CONTEXT:
        return CreateOnSchedulerContext(static_cast<ZEMSchedulerContext*>(context), param, engine);
      case ZEM_HANDLE_COMPLEX_CONTEXT:
        return CreateOnComplexContext(static_cast<ZEMContextComplex*>(context), param, engine);
      default:
        return CreateOnPlainContext(context, param, engine);
    }
  });
}

ZEMErrorCode_ ZEMModelEngineComplexCreate(void* ctx, ZEMModelEngineParam_* looper_param,
                                          ZEMModelEngineParam_* direct_param, bool synchronous,
                                          void** engine) {
  if (!ctx || !engine) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    auto* made = new ZEMModelEngineComplex(static_cast<ZEMContextInterface*>(ctx), looper_param,
                                           direct_param, synchronous);
    OwnedEngine owner(made);
    // After a failing code or an exception the owner destroys the engine, and *engine stays as the
    // caller had it. It is written only once Initialize has succeeded.
    const ZEMErrorCode_ code = made->Initialize();
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "init the engine failed, ret:%d", code);
      return code;
    }
    *engine = owner.release();
    return ZEM_OK;
  });
}

ZEMErrorCode_ ZEMModelEngineDestroy(void* engine) {
  return WithEngine(engine, [](ZEMEngineInterface& e) { return DestroyZEMEngine(&e); });
}

ZEMErrorCode_ ZEMModelEngineDoProcess(void* engine, void** inputs, void** outputs) {
  return WithEngine(engine, [&](ZEMEngineInterface& e) { return e.DoProcess(inputs, outputs); });
}

ZEMErrorCode_ ZEMModelEngineGetBlobDimension(void* engine, const char* name,
                                             ZEMBlobDimension_* dimension) {
  return WithEngine(engine, [&](ZEMEngineInterface& e) {
    // The interface takes a reference, so a null dimension must be caught before it is
    // dereferenced.
    return dimension ? e.GetBlobDimension(name, *dimension) : ZEM_INVALID_ARGUMENT;
  });
}

ZEMErrorCode_ ZEMModelEngineSetDynamicBlobDimension(void* engine, const char** names,
                                                    ZEMBlobDimension_* dimensions, int* values,
                                                    int count) {
  return WithEngine(engine, [&](ZEMEngineInterface& e) {
    return e.SetDynamicBlobDimension(names, dimensions, values, count);
  });
}

ZEMErrorCode_ ZEMModelEngineConfig(void* engine, const char* layer_name, const char* content) {
  return WithEngine(engine, [&](ZEMEngineInterface& e) {
    if (!layer_name || !content) return ZEM_INVALID_ARGUMENT;
    return e.Config(layer_name, content);
  });
}

ZEMErrorCode_ ZEMModelEngineClearCalcCache(void* engine) {
  return WithEngine(engine, [](ZEMEngineInterface& e) { return e.ClearCalcCache(); });
}

ZEMErrorCode_ ZEMModelEngineDoCalcNetGflops(void* engine, void** inputs, void** outputs,
                                            double* gflops) {
  return WithEngine(engine, [&](ZEMEngineInterface& e) {
    if (!gflops) return ZEM_INVALID_ARGUMENT;
    return e.DoCalcNetGflops(inputs, outputs, gflops);
  });
}
