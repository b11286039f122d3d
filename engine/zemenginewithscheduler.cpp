#define ZEM_LOG_FILE "zemscheduler"

#include "zem/engine/zemenginewithscheduler.h"

#include <string>
#include <utility>

#include "zem/core/zemlog.h"
#include "zem/core/zemutils.h"
#include "zem/engine/zem_model_engine_base.h"
#include "zem/engine/zemscheduler.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMScheduler";

}  // namespace

ZEMEngineWithScheduler::ZEMEngineWithScheduler(ZEMSchedulerContext* ctx) : ctx_(ctx) {
  ZEMHandleMonitor::Register(ZEM_HANDLE_ENGINE, this);
}

ZEMEngineWithScheduler::~ZEMEngineWithScheduler() {
  ZEMHandleMonitor::Unregister(ZEM_HANDLE_ENGINE, this);
}

ZEMErrorCode_ ZEMEngineWithScheduler::CreateEngines(ZEMModelEngineParam_* param) {
  if (!param) {
    ZEM_LOG(kLogError, kTag, "create engines failed:param nil");
    return ZEM_INVALID_ARGUMENT;
  }
  const ZEMErrorCode_ code = ctx_->OnEvery([&](ZEMContextInterface& ctx) {
    const OwnedEngineParam copy = CopyForInnerEngine(param);
    void* made = nullptr;
    const ZEMErrorCode_ created = ZEMModelEngineCreate(&ctx, copy.get(), &made);
    OwnedEngine engine(static_cast<ZEMEngineInterface*>(made));  // one that failed ends here
    if (created != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "run task for %s failed, ret:%d", GetCurThreadIdentifier().c_str(),
              created);
      return created;
    }
    engines_[std::this_thread::get_id()] = std::move(engine);
    return ZEM_OK;
  });
  FreeHandedOver({param});
  return code;
}

ZEMErrorCode_ ZEMEngineWithScheduler::Uninitialize() {
  return ctx_->OnEvery([this](ZEMContextInterface&) {
    const auto own = engines_.extract(std::this_thread::get_id());
    DestroyZEMEngine(own ? own.mapped().release() : nullptr);  // which logs it when there is none
    return ZEM_OK;
  });
}

template <typename Call>
ZEMErrorCode_ ZEMEngineWithScheduler::OnOwnEngine(Call call) {
  const auto found = engines_.find(std::this_thread::get_id());
  if (found == engines_.end()) {
    ZEM_LOG(kLogError, kTag, "no engine for this thread");
    return ZEM_FAILED;
  }
  return call(*found->second);
}

template <typename Call>
ZEMErrorCode_ ZEMEngineWithScheduler::OnAny(Call call) {
  return ctx_->OnAny([&] { return OnOwnEngine(call); });
}

template <typename Call>
ZEMErrorCode_ ZEMEngineWithScheduler::OnEvery(const char* what, Call call) {
  const ZEMErrorCode_ code = ctx_->OnEvery([&](ZEMContextInterface&) { return OnOwnEngine(call); });
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "%s engine failed, ret:%d", what, code);
  return code;
}

ZEMErrorCode_ ZEMEngineWithScheduler::DoProcessInplace(void** buffers) {
  return OnAny([&](ZEMEngineInterface& engine) { return engine.DoProcessInplace(buffers); });
}

ZEMErrorCode_ ZEMEngineWithScheduler::DoProcess(void** inputs, void** outputs) {
  return OnAny([&](ZEMEngineInterface& engine) { return engine.DoProcess(inputs, outputs); });
}

ZEMErrorCode_ ZEMEngineWithScheduler::GetBlobDimension(const char* name,
                                                       ZEMBlobDimension_& dimension) {
  return OnAny(
      [&](ZEMEngineInterface& engine) { return engine.GetBlobDimension(name, dimension); });
}

ZEMErrorCode_ ZEMEngineWithScheduler::GetCalcResourceRequirement(
    ZEMCalcResourceRequirement& requirement) {
  return OnAny(
      [&](ZEMEngineInterface& engine) { return engine.GetCalcResourceRequirement(requirement); });
}

ZEMErrorCode_ ZEMEngineWithScheduler::SetDynamicBlobDimension(const char** names,
                                                              ZEMBlobDimension_* dimensions,
                                                              int* values, int count) {
  return OnEvery("SetDynamicBlobDimension", [&](ZEMEngineInterface& engine) {
    return engine.SetDynamicBlobDimension(names, dimensions, values, count);
  });
}

ZEMErrorCode_ ZEMEngineWithScheduler::ClearCalcCache() {
  return OnEvery("ClearCalcCache",
                 [](ZEMEngineInterface& engine) { return engine.ClearCalcCache(); });
}

ZEMErrorCode_ ZEMEngineWithScheduler::Config(const char* layer_name, const char* content) {
  return OnEvery("Config",
                 [&](ZEMEngineInterface& engine) { return engine.Config(layer_name, content); });
}

ZEMErrorCode_ ZEMEngineWithScheduler::DoCalcNetGflops(void**, void**, double*) {
  return ZEM_NOT_SUPPORTED;
}

}  // namespace zem
