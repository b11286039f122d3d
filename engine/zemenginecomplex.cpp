#include "zem/engine/zemenginecomplex.h"

#include <string>
#include <utility>

#include "core/guarded.h"
#include "zem/engine/zemcontext_complex.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMEngineComplex";

}  // namespace

ZEMEngineComplex::ZEMEngineComplex(ZEMContextInterface* ctx, bool synchronous)
    : ZEMEngine(ctx), synchronous_(synchronous) {}

ZEMEngineComplex::~ZEMEngineComplex() { ZEM_LOG(kLogInfo, kTag, "~ZEMEngineComplex"); }

ZEMErrorCode_ ZEMEngineComplex::Initialize() {
  if (ctx()->GetContextType() != ZEM_HANDLE_COMPLEX_CONTEXT) {
    ZEM_LOG(kLogError, kTag, "cannot init complex engine with non-complex context");
    return ZEM_FAILED;
  }
  ended_ = std::make_shared<bool>(false);
  complex_ctx_ = static_cast<ZEMContextComplex*>(ctx());

  const uint64_t start = ZEMGetTickCount();
  MakeEngine(complex_ctx_->direct_ctx(), true, direct_engine_);
  const uint64_t looper_start = ZEMGetTickCount();
  ZEM_LOG(kLogInfo, kTag, "create direct engine costs:%llu ms",
          static_cast<unsigned long long>(looper_start - start));

  state_ = State::kStarting;
  const auto start_engine = [this, looper_start, ended = ended_] {
    if (*ended) return ZEM_FAILED;
    StartLooperEngine(looper_start);
    return ZEM_OK;
  };
  return complex_ctx_->OnLooper(start_engine, synchronous_);
}

void ZEMEngineComplex::StartLooperEngine(uint64_t start) {
  const std::shared_ptr<bool> ended = ended_;
  DelayLooperSide();
  const ZEMErrorCode_ code = Guarded(kTag, [this] {
    const ZEMErrorCode_ made = MakeEngine(complex_ctx_->looper_ctx(), false, looper_engine_);
    if (made != ZEM_OK) return made;
    const ZEMErrorCode_ warmed_up = WarmUpLooperEngine();
    if (warmed_up != ZEM_OK) ZEM_LOG(kLogError, kTag, "post init logic failed, ret:%d", warmed_up);
    looper_engine_->ClearCalcCache();  // the host's stream begins with its own first frame
    return warmed_up;
  });
  if (*ended) return;  // by the receiver of the report on this failure: *this may be gone
  state_ = code == ZEM_OK ? State::kReady : State::kFailed;
  ZEM_LOG(kLogInfo, kTag, "looper engine create costs:%llu ms",
          static_cast<unsigned long long>(ZEMGetTickCount() - start));
}

ZEMErrorCode_ ZEMEngineComplex::MakeEngine(ZEMContextInterface* ctx, bool direct,
                                           OwnedEngine& engine) {
  ZEMEngine* made = nullptr;
  const ZEMErrorCode_ code = CreateEngine(ctx, direct, &made);
  OwnedEngine owner(made);  // one that failed ends here
  if (code == ZEM_OK) {
    engine = std::move(owner);
  } else if (code == ZEM_NO_ENGINE_PARAM) {
    ZEM_LOG(kLogInfo, kTag, "no %s engine param", direct ? "direct" : "looper");
  } else {
    ZEM_LOG(kLogError, kTag, "create %s failed, ret:%d",
            direct ? "_direct_engine" : "looper engine", code);
  }
  return code;
}

ZEMErrorCode_ ZEMEngineComplex::Uninitialize() {
  direct_engine_.reset();
  if (!complex_ctx_) return ZEM_OK;
  const auto end_engine = [this] {
    *ended_ = true;
    state_ = State::kNone;
    looper_engine_.reset();
    return ZEM_OK;
  };
  complex_ctx_->OnLooper(end_engine, true);
  return ZEM_OK;
}

template <typename Call>
ZEMErrorCode_ ZEMEngineComplex::Ask(Call call) {
  const State state = state_;
  ZEMErrorCode_ code = state == State::kStarting ? ZEM_ENGINE_UNREADY : ZEM_FAILED;
  if (state == State::kReady) {
    code = complex_ctx_->OnLooper([&] { return call(*looper_engine_); }, true);
  }
  return code != ZEM_OK && direct_engine_ ? call(*direct_engine_) : code;
}

ZEMErrorCode_ ZEMEngineComplex::Tell(std::function<ZEMErrorCode_(ZEMEngineInterface&)> call,
                                     bool wait) {
  const State state = state_;
  ZEMErrorCode_ code = ZEM_FAILED;
  if (state == State::kStarting || state == State::kReady) {
    const auto tell = [this, call, ended = ended_] {
      return !*ended && looper_engine_ ? call(*looper_engine_) : ZEM_FAILED;
    };
    code = complex_ctx_->OnLooper(tell, wait);
  }
  return direct_engine_ ? call(*direct_engine_) : code;
}

ZEMErrorCode_ ZEMEngineComplex::DoProcessInplace(void** buffers) {
  return Ask([&](ZEMEngineInterface& engine) { return engine.DoProcessInplace(buffers); });
}

ZEMErrorCode_ ZEMEngineComplex::DoProcess(void** inputs, void** outputs) {
  return Ask([&](ZEMEngineInterface& engine) { return engine.DoProcess(inputs, outputs); });
}

ZEMErrorCode_ ZEMEngineComplex::GetBlobDimension(const char* name, ZEMBlobDimension_& dimension) {
  return Ask([&](ZEMEngineInterface& engine) { return engine.GetBlobDimension(name, dimension); });
}

ZEMErrorCode_ ZEMEngineComplex::GetCalcResourceRequirement(
    ZEMCalcResourceRequirement& requirement) {
  return Ask(
      [&](ZEMEngineInterface& engine) { return engine.GetCalcResourceRequirement(requirement); });
}

ZEMErrorCode_ ZEMEngineComplex::DoCalcNetGflops(void** inputs, void** outputs, double* gflops) {
  return Ask(
      [&](ZEMEngineInterface& engine) { return engine.DoCalcNetGflops(inputs, outputs, gflops); });
}

ZEMErrorCode_ ZEMEngineComplex::SetDynamicBlobDimension(const char** names,
                                                        ZEMBlobDimension_* dimensions, int* values,
                                                        int count) {
  const auto set = [=](ZEMEngineInterface& engine) {
    return engine.SetDynamicBlobDimension(names, dimensions, values, count);
  };
  return Tell(set, true);
}

ZEMErrorCode_ ZEMEngineComplex::ClearCalcCache() {
  return Tell([](ZEMEngineInterface& engine) { return engine.ClearCalcCache(); }, false);
}

ZEMErrorCode_ ZEMEngineComplex::Config(const char* layer_name, const char* content) {
  const auto config = [name = std::string(layer_name),
                       text = std::string(content)](ZEMEngineInterface& engine) {
    return engine.Config(name.c_str(), text.c_str());
  };
  return Tell(config, false);
}

}  // namespace zem
