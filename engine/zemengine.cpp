#include "zem/engine/zemengine.h"

#include <new>

#include "core/guarded.h"
#include "engine/engine_factories.h"
#include "zem/core/zempublicfunc.h"
#include "zem/engine/zemcontext.h"
#include "zem/engine/zemmodelengineimpl.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMEngine";

ZEMErrorCode_ MakeEngineInProcess(ZEMContextInterface* ctx, ZEMModelEngineParam_* param,
                                  std::unique_ptr<ZEMEngine>& engine) {
  auto made = std::make_unique<ZEMModelEngineImpl>(ctx);
  const ZEMErrorCode_ code = made->Initialize(param);
  engine = std::move(made);
  return code;
}

auto ModelEngineMaker(const ZEMModelEngineParam_* param) {
  if (!param) return MakeEngineInProcess;  // which refuses it
  if (IsOpenVINORunningMode(static_cast<ZEMRunningMode_>(param->running_mode))) {
    return MakeOpenVINOEngine;
  }
  return param->use_remote_calc ? MakeRemoteEngine : MakeEngineInProcess;
}

}  // namespace

ZEMEngine::ZEMEngine(ZEMContextInterface* ctx) : ctx_(ctx) {
  ZEMHandleMonitor::Register(ZEM_HANDLE_ENGINE, this);
}

ZEMEngine::~ZEMEngine() { ZEMHandleMonitor::Unregister(ZEM_HANDLE_ENGINE, this); }

ZEMErrorCode_ ZEMEngine::Uninitialize() { return ZEM_OK; }

ZEMErrorCode_ ZEMEngine::SetDynamicBlobDimension(const char**, ZEMBlobDimension_*, int*, int) {
  return ZEM_NOT_SUPPORTED;
}

ZEMErrorCode_ ZEMEngine::GetCalcResourceRequirement(ZEMCalcResourceRequirement&) { return ZEM_OK; }

ZEMErrorCode_ ZEMEngine::Config(const char*, const char*) { return ZEM_NOT_SUPPORTED; }

ZEMErrorCode_ ZEMEngine::DoCalcNetGflops(void**, void**, double*) { return ZEM_NOT_SUPPORTED; }

ZEMErrorCode_ CreateZEMModelEngine(void* ctx, ZEMModelEngineParam_* param, ZEMEngine** out) {
  if (!ctx || !out) return ZEM_INVALID_ARGUMENT;
  if (param && param->running_mode == ZEMRUNNINGMODE_TRT) {
    ZEM_LOG(kLogError, kTag, "ZEMRUNNINGMODE_TRT not support");
    return ZEM_INVALID_ARGUMENT;
  }
  *out = nullptr;
  return Guarded(kTag, [&] {
    std::unique_ptr<ZEMEngine> engine;
    const ZEMErrorCode_ code =
        ModelEngineMaker(param)(static_cast<ZEMContextInterface*>(ctx), param, engine);
    *out = engine.release();
    return code;
  });
}

ZEMErrorCode_ CreateZEMLowlightEngine(void* ctx, int width, int height, int setting_a,
                                      int setting_b, ZEMRunningMode_ mode, ZEMEngine** out) {
  if (!ctx || !out) return ZEM_INVALID_ARGUMENT;
  std::unique_ptr<ZEMEngine> engine;
  const ZEMErrorCode_ code =
      MakeLowlightEngine(static_cast<ZEMContextInterface*>(ctx), {1, 1, height, width}, setting_a,
                         setting_b, mode, engine);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "initialize lowlight engine failed, ret:%d", code);
    return code;
  }
  *out = engine.release();
  return ZEM_OK;
}

ZEMErrorCode_ CreateZEMVideoDenoiseEngine(void* ctx, int width, int height, int level,
                                          ZEMRunningMode_ mode, ZEMEngine** out, bool use_v2) {
  if (!ctx || !out) return ZEM_INVALID_ARGUMENT;
  std::unique_ptr<ZEMEngine> engine;
  try {
    const ZEMErrorCode_ code = MakeVideoDenoiseEngine(static_cast<ZEMContextInterface*>(ctx), width,
                                                      height, level, mode, use_v2, engine);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "initialize video denoise engine failed, ret:%d", code);
      return code;
    }
  } catch (const std::bad_alloc&) {
    ZEM_LOG(kLogError, kTag, "bad alloc exception");
    return ZEM_ALLOC_FAILED;
  }
  *out = engine.release();
  return ZEM_OK;
}

ZEMErrorCode_ DestroyZEMEngine(ZEMEngineInterface* engine) {
  if (!engine) {
    ZEM_LOG(kLogError, kTag, "try to destroy a null engine");
    return ZEM_INVALID_ARGUMENT;
  }
  engine->Uninitialize();
  delete engine;
  return ZEM_OK;
}

}  // namespace zem
