/*
 * Runs video denoising in place as an engine. Init checks the size, settles the running mode and
 * lets ChooseOperator pick a CPU or Direct3D operator; DoProcessInplace then readies the resource
 * and hands it each frame. The operator carries the memory of earlier frames, so frames must come
 * in order, with ClearCalcCache between unrelated videos.
 */
#include "zem/effects/zemvideodenoise_engine.h"

#include <utility>

#include "d3d/zemrtresource_d3d.h"
#include "effects/video_engines.h"
#include "effects/zemvideodenoiseimpl_d3d.h"
#include "engine/engine_factories.h"
#include "zem/config/instruction_sets.h"
#include "zem/core/zemrtresource.h"
#include "zem/effects/zemdatareport.h"
#include "zem/effects/zemvideodenoise_avx.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMVideoDenoiseEngine";

// Logs the mode that will really run, which may differ from the one asked for: the fallback passes
// ZEMRUNNINGMODE_C.
template <typename Oper>
std::shared_ptr<ZEMVideoDenoiseOper> MakeOperator(ZEMRunningMode_ runs_as) {
  ZEM_LOG(kLogInfo, kTag, "VideoDenoise running_mode [%d]", runs_as);
  return std::make_shared<Oper>();
}

}  // namespace

ZEMErrorCode_ MakeVideoDenoiseEngine(ZEMContextInterface* ctx, int width, int height, int level,
                                     ZEMRunningMode_ mode, bool use_v2,
                                     std::unique_ptr<ZEMEngine>& engine) {
  auto made = std::make_unique<ZEMVideoDenoiseEngine>(ctx, width, height, level, mode, use_v2);
  const ZEMErrorCode_ code = made->Init();
  // Ownership passes on only after a good start; otherwise the engine is destroyed on return and
  // the caller's pointer stays as it was.
  if (code == ZEM_OK) engine = std::move(made);
  return code;
}

// The report is made here rather than in Init, so the destructor can finish it without a null
// test.
ZEMVideoDenoiseEngine::ZEMVideoDenoiseEngine(ZEMContextInterface* ctx, int width, int height,
                                             int level, ZEMRunningMode_ running_mode, bool use_v2)
    : ZEMEngine(ctx),
      width_(width),
      height_(height),
      level_(level),
      running_mode_(running_mode),
      use_v2_(use_v2),
      report_(std::make_shared<ZEMVideoDenoiseDataReport>(this)) {}

ZEMVideoDenoiseEngine::~ZEMVideoDenoiseEngine() { report_->Finish(); }

ZEMErrorCode_ ZEMVideoDenoiseEngine::Init() {
  const ZEMErrorCode_ code = InitOperator();
  report_->ReportModelLoad(code);
  return code;
}

ZEMErrorCode_ ZEMVideoDenoiseEngine::InitOperator() {
  if (const ZEMErrorCode_ code = CheckFrameSize(kTag, width_, height_)) return code;
  const ZEMRunningMode_ mode = ResolveRunningMode(ctx(), running_mode_);
  ZEM_LOG(kLogInfo, kTag, "running_mode [%d]", mode);
  std::shared_ptr<ZEMVideoDenoiseOper> oper = ChooseOperator(mode);
  const ZEMErrorCode_ code = oper->Init(ctx(), width_, height_, level_);
  // oper_ stays null after a failure, which DoProcessInplace answers with ZEM_NOT_INITED.
  if (code == ZEM_OK) oper_ = std::move(oper);
  return code;
}

// One case for each back-end; every other mode runs plain. One that needs a device must find it in
// ResourceOf(ctx()): that the machine has one says nothing of this context.
std::shared_ptr<ZEMVideoDenoiseOper> ZEMVideoDenoiseEngine::ChooseOperator(
    ZEMRunningMode_ mode) const {
  // AVX that can't be used falls through to the plain operator at the end, not to an error.
  if (mode == ZEMRUNNINGMODE_AVX && UseAvx2()) {
    return use_v2_ ? MakeOperator<ZEMVideoDenoiseOperAVX_V2>(mode)
                   : MakeOperator<ZEMVideoDenoiseOperAVX>(mode);
  }
  // The device version has a single form, so use_v2_ makes no difference to it.
  if (mode == ZEMRUNNINGMODE_D3D_FP32 && WithDevice(ResourceOf(ctx()))) {
    return MakeOperator<ZEMVideoDenoiseOperD3DFp32>(mode);
  }
  return use_v2_ ? MakeOperator<ZEMVideoDenoiseOper_V2>(ZEMRUNNINGMODE_C)
                 : MakeOperator<ZEMVideoDenoiseOper>(ZEMRUNNINGMODE_C);
}

ZEMErrorCode_ ZEMVideoDenoiseEngine::DoProcessInplace(void** frames) {
  if (!frames || !frames[0]) return ZEM_INVALID_ARGUMENT;
  const uint64_t start = ZEMGetTickCountUS();
  if (!oper_) {
    ZEM_LOG(kLogError, kTag, "the _oper is nullptr");
    return ZEM_NOT_INITED;
  }
  const std::shared_ptr<ZEMRTResource> resource = ResourceOf(ctx());
  // Done for every frame, before the operator touches the resource; a missing resource becomes
  // ZEM_FAILED.
  if (const ZEMErrorCode_ code = resource ? resource->ConfigRunningEnv() : ZEM_FAILED) {
    ZEM_LOG(kLogError, kTag, "Config Running Env failed, ret:%d", code);
    return code;
  }
  if (const ZEMErrorCode_ code = oper_->Process(resource, static_cast<uint8_t*>(frames[0]))) {
    ZEM_LOG(kLogError, kTag, "process failed, ret:%d", code);
    return code;
  }
  // Only frames that succeeded are timed, as each failure has returned by now.
  report_->RecordForward(ZEMGetTickCountUS() - start);
  return ZEM_OK;
}

// This engine works in place only; frames go through DoProcessInplace.
ZEMErrorCode_ ZEMVideoDenoiseEngine::DoProcess(void**, void**) { return ZEM_NOT_SUPPORTED; }

ZEMErrorCode_ ZEMVideoDenoiseEngine::GetBlobDimension(const char*, ZEMBlobDimension_& dimension) {
  // One and a half values for each pixel: 640 x 360 gives 345600. Starting with 1.5 makes the
  // product a double, so it can't overflow an int on the way.
  dimension = {1, 1, 1, static_cast<int32_t>(1.5 * width_ * height_)};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMVideoDenoiseEngine::ClearCalcCache() {
  // Without an operator there is no history to clear, so that counts as success.
  return oper_ ? oper_->ClearCalcCache() : ZEM_OK;
}

}  // namespace zem
