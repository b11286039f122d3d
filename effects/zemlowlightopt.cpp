/*
 * Enhances dark frames on the CPU, either every frame or only while the detector finds the video
 * dark. ZEMLowLightOper is the outer shell: its Init builds an implementation through CreateImpl,
 * which a subclass overrides to supply a faster one, and its Process forwards to it. The
 * implementation owns the enhancer's tables and the detector's memory, so one belongs to one
 * video.
 */
#include "zem/effects/zemlowlightopt.h"

#include <new>
#include <utility>

#include "effects/video_engines.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLowLightOpt";
constexpr uint64_t kLogPauseMs = 2000;

}  // namespace

ZEMErrorCode_ ZEMLowLightImpl::Init(std::shared_ptr<ZEMRTResource>,
                                    const ZEMBlobDimension_* frame) {
  width_ = frame->w;
  height_ = frame->h;
  // Forgets the brightness history of an earlier video.
  detector_.Reset();
  try {
    enhancer_ = std::make_shared<ZEMLowLight>();
    enhancer_->Init(width_);
  } catch (const std::bad_alloc&) {
    ZEM_LOG(kLogError, kTag, "alloc mem failed!");
    return ZEM_ALLOC_FAILED;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLowLightImpl::Process(std::shared_ptr<ZEMRTResource>, void** inputs,
                                       void** outputs, float) {
  auto* const luma = static_cast<uint8_t*>(inputs[0]);
  // An interval of 0 or less turns detection off and enhances every frame. The test also shields
  // IsDark, which divides by the interval.
  const bool enhance = detection_interval_ <= 0 || IsDark(luma);
  // Apply works at full strength; the strength handed to this method plays no part.
  if (enhance) enhancer_->Apply(luma, width_, height_);
  *static_cast<uint8_t*>(outputs[1]) = enhance;
  return ZEM_OK;
}

bool ZEMLowLightImpl::IsDark(const uint8_t* luma) {
  // With an interval of 3 the detector looks at frames 1, 4 and 7, and the frames between reuse
  // its answer. As it wants a second dark result, enhancement starts at frame 4 at the earliest.
  if (frames_since_detection_ == 0) {
    low_light_ = detector_.Detect(luma, width_, height_, threshold_, nullptr) != 0;
    // Limits the message to one in two seconds, even if detection runs with every frame.
    if (const uint64_t now = ZEMGetTickCount(); now - last_log_time_ >= kLogPauseMs) {
      ZEM_LOG(
          kLogInfo, kTag, "%s",
          low_light_ ? "detect low light, open lowlight opt" : "no low light, close lowlight opt");
      last_log_time_ = now;
    }
  }
  frames_since_detection_ = (frames_since_detection_ + 1) % detection_interval_;
  return low_light_;
}

std::shared_ptr<ZEMLowLightImpl> ZEMLowLightOper::CreateImpl() {
  return std::make_shared<ZEMLowLightImpl>();
}

ZEMErrorCode_ ZEMLowLightOper::Init(ZEMContextInterface* ctx, const ZEMBlobDimension_* frame) {
  const std::shared_ptr<ZEMRTResource> resource = ResourceOf(ctx);
  std::shared_ptr<ZEMLowLightImpl> impl = CreateImpl();
  const ZEMErrorCode_ code = resource ? impl->Init(resource, frame) : ZEM_FAILED;
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "ZEMLowLightOper: init failed, ret:%d", code);
    return code;
  }
  // Kept only once initialised, so a non-null impl_ is one that Process can use.
  impl_ = std::move(impl);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLowLightOper::Process(std::shared_ptr<ZEMRTResource> resource, void** inputs,
                                       void** outputs, float strength) {
  if (!impl_) {
    ZEM_LOG(kLogError, kTag, "the _opes is nullptr");
    return ZEM_FAILED;
  }
  return impl_->Process(std::move(resource), inputs, outputs, strength);
}

}  // namespace zem
