#pragma once

#include <map>
#include <thread>

#include "zem/engine/zemengine.h"

namespace zem {

class ZEMSchedulerContext;

// An engine on a scheduler context: one engine for each worker, made and used on its thread.
// Several threads may send requests at the same time, and each goes to the next free worker.
class ZEM_API ZEMEngineWithScheduler : public ZEMEngineInterface {
 public:
  explicit ZEMEngineWithScheduler(ZEMSchedulerContext* ctx);
  ZEMEngineWithScheduler(const ZEMEngineWithScheduler&) = delete;
  ZEMEngineWithScheduler& operator=(const ZEMEngineWithScheduler&) = delete;

  ~ZEMEngineWithScheduler() override;
  ZEMErrorCode_ Uninitialize() override;
  ZEMErrorCode_ DoProcessInplace(void** buffers) override;
  ZEMErrorCode_ DoProcess(void** inputs, void** outputs) override;
  ZEMErrorCode_ GetBlobDimension(const char* name, ZEMBlobDimension_& dimension) override;
  ZEMErrorCode_ SetDynamicBlobDimension(const char** names, ZEMBlobDimension_* dimensions,
                                        int* values, int count) override;
  ZEMErrorCode_ ClearCalcCache() override;
  ZEMErrorCode_ GetCalcResourceRequirement(ZEMCalcResourceRequirement& requirement) override;
  ZEMErrorCode_ Config(const char* layer_name, const char* content) override;
  ZEMErrorCode_ DoCalcNetGflops(void** inputs, void** outputs, double* gflops) override;

  // Takes over model_desc and extra_param, also on failure, and sets them to null in `param`.
  ZEMErrorCode_ CreateEngines(ZEMModelEngineParam_* param);

 private:
  template <typename Call>
  ZEMErrorCode_ OnOwnEngine(Call call);  // the calling worker's
  template <typename Call>
  ZEMErrorCode_ OnAny(Call call);
  // `what` names the call in the log.
  template <typename Call>
  ZEMErrorCode_ OnEvery(const char* what, Call call);

  ZEMSchedulerContext* ctx_;
  std::map<std::thread::id, OwnedEngine> engines_;  // by worker
};

}  // namespace zem
