#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "zem/engine/zemengine.h"

namespace zem {

class ZEMContextComplex;

// An engine on a complex context, made of up to two others: the direct one works on the host's
// thread, the looper one is made, used and ended on the looper's. Requests go to the looper one as
// soon as it is ready, and to the direct one before that or when the other fails.
class ZEM_API ZEMEngineComplex : public ZEMEngine {
 public:
  // Synchronous: Initialize waits until the looper engine is ready or has failed.
  ZEMEngineComplex(ZEMContextInterface* ctx, bool synchronous);

  ~ZEMEngineComplex() override;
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

  // Answers 0 whatever became of the two engines. Once it was called, Uninitialize must be too
  // before the engine goes.
  virtual ZEMErrorCode_ Initialize();
  // 30 when this engine has no such side.
  virtual ZEMErrorCode_ CreateEngine(ZEMContextInterface* ctx, bool direct, ZEMEngine** out) = 0;
  virtual ZEMErrorCode_ WarmUpLooperEngine() = 0;

 protected:
  // On the looper's thread only.
  ZEMEngineInterface& looper_engine() { return *looper_engine_; }

 private:
  enum class State { kNone, kStarting, kReady, kFailed };  // of the looper engine

  void StartLooperEngine(uint64_t start);
  ZEMErrorCode_ MakeEngine(ZEMContextInterface* ctx, bool direct, OwnedEngine& engine);
  // Has a request answered by one of the two.
  template <typename Call>
  ZEMErrorCode_ Ask(Call call);
  // Keeps both in step. The looper engine does its part after everything it was told before;
  // `wait` for it when the call refers to memory of the host's.
  ZEMErrorCode_ Tell(std::function<ZEMErrorCode_(ZEMEngineInterface&)> call, bool wait);

  ZEMContextComplex* complex_ctx_ = nullptr;  // from Initialize on
  OwnedEngine direct_engine_;
  OwnedEngine looper_engine_;  // touched on the looper's thread only
  std::atomic<State> state_{State::kNone};
  // For work that the looper still has before it, or is at: a usage report's receiver may end the
  // engine on the looper's own thread meanwhile. What it points to is touched there only, and
  // outlives the engine. Each Initialize makes a new one.
  std::shared_ptr<bool> ended_;
  bool synchronous_;
};

}  // namespace zem
