/*
 * Runs low-light enhancement as an engine: it picks an AVX or plain operator once, then passes
 * each frame to it. MakeLowlightEngine constructs and initialises in one go, so its caller gets
 * either a working engine or none. Init must come before DoProcess, as it makes both the operator
 * and the report that DoProcess writes its timing to.
 */
#include "zem/effects/zemlowlight_engine.h"

#include <utility>

#include "effects/video_engines.h"
#include "engine/engine_factories.h"
#include "zem/config/instruction_sets.h"
#include "zem/core/zemrtresource.h"
#include "zem/effects/zemdatareport.h"
#include "zem/effects/zemlowlightopt_avx.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLowlightEngine";

}  // namespace

ZEMErrorCode_ MakeLowlightEngine(ZEMContextInterface* ctx, const ZEMBlobDimension_& frame,
                                 int setting_a, int setting_b, ZEMRunningMode_ mode,
                                 std::unique_ptr<ZEMEngine>& engine) {
  auto made = std::make_unique<ZEMLowLightEngine>(ctx, &frame, setting_a, setting_b, mode);
  const ZEMErrorCode_ code = made->Init();
  // After a failure the caller's pointer is left alone and the half-made engine dies here, which
  // also finishes its report.
  if (code == ZEM_OK) engine = std::move(made);
  return code;
}

ZEMLowLightEngine::ZEMLowLightEngine(ZEMContextInterface* ctx, const ZEMBlobDimension_* frame, int,
                                     int, ZEMRunningMode_ running_mode)
    : ZEMEngine(ctx), frame_(*frame), running_mode_(running_mode) {}

// The report exists only once Init has run, hence the test.
ZEMLowLightEngine::~ZEMLowLightEngine() {
  if (report_) report_->Finish();
}

ZEMErrorCode_ ZEMLowLightEngine::Init() {
  // Made before the operator, so that a failed start is reported too.
  report_ = std::make_shared<ZEMLowLightDataReport>(this, "zemlowlight");
  const ZEMErrorCode_ code = InitOperator();
  report_->ReportModelLoad(code);
  return code;
}

ZEMErrorCode_ ZEMLowLightEngine::InitOperator() {
  if (const ZEMErrorCode_ code = CheckFrameSize(kTag, frame_.w, frame_.h)) return code;
  const ZEMRunningMode_ mode = ResolveRunningMode(ctx(), running_mode_);
  ZEM_LOG(kLogInfo, kTag, "running_mode [%d]", mode);
  // Asking for AVX isn't enough: without UseAvx2() the plain operator runs, and the second log
  // line names the mode really used.
  const bool avx = mode == ZEMRUNNINGMODE_AVX && UseAvx2();
  ZEM_LOG(kLogInfo, kTag, "LowLight running_mode [%d]", avx ? mode : ZEMRUNNINGMODE_C);
  oper_ = avx ? std::make_shared<ZEMLowLightOperAVX>() : std::make_shared<ZEMLowLightOper>();
  return oper_->Init(ctx(), &frame_);
}

ZEMErrorCode_ ZEMLowLightEngine::DoProcess(void** inputs, void** outputs) {
  // inputs[0] is the luma plane, changed in place; inputs[1] points to one float, the strength;
  // outputs[1] receives one byte telling whether the frame was enhanced. outputs[0] isn't looked
  // at.
  if (!inputs || !outputs || !inputs[0] || !inputs[1] || !outputs[1]) return ZEM_INVALID_ARGUMENT;
  if (!oper_) return ZEM_NOT_INITED;
  const float strength = *static_cast<const float*>(inputs[1]);
  const uint64_t start = ZEMGetTickCountUS();
  const std::shared_ptr<ZEMRTResource> resource = ResourceOf(ctx());
  // A context without a resource counts as ZEM_FAILED, so the operator never sees a null one from
  // here.
  if (const ZEMErrorCode_ code = resource ? resource->ConfigRunningEnv() : ZEM_FAILED) {
    ZEM_LOG(kLogError, kTag, "Config Running Env failed, ret:%d", code);
    return code;
  }
  const ZEMErrorCode_ code = oper_->Process(resource, inputs, outputs, strength);
  // The time is recorded whatever code the operator returned.
  report_->RecordForward(ZEMGetTickCountUS() - start);
  return code;
}

ZEMErrorCode_ ZEMLowLightEngine::DoProcessInplace(void**) { return ZEM_OK; }

// The answer is the frame's own size, whatever blob is named.
ZEMErrorCode_ ZEMLowLightEngine::GetBlobDimension(const char*, ZEMBlobDimension_& dimension) {
  dimension = frame_;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLowLightEngine::ClearCalcCache() { return ZEM_OK; }

ZEMErrorCode_ ZEMLowLightEngine::Config(const char*, const char*) { return ZEM_OK; }

}  // namespace zem
