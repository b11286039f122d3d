/*
 * Keeps what the CPU denoisers remember between frames and runs their plain kernels. StartPlanes
 * sizes and clears that memory, and state() lends it to a kernel as raw pointers. The V2 class
 * shares the planes but goes without a variance plane and measures noise with an estimator of its
 * own.
 */
#include "zem/effects/zemvideodenoiseimpl.h"

#include "effects/kernels/video_kernels.h"
#include "zem/core/zemlog.h"

namespace zem {

ZEMErrorCode_ ZEMVideoDenoiseImpl::Init(std::shared_ptr<ZEMRTResource>, int width, int height,
                                        int level) {
  // The true asks for a variance plane, which this version's kernel state carries and V2's
  // doesn't.
  StartPlanes(width, height, true);
  blur_ = CreateBlurFilter();
  const ZEMErrorCode_ code = blur_->Init(width, height, level);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, "zem.ZEMVideoDenoiseImpl", "init blur_filter failed, ret:%d", code);
  }
  return code;
}

ZEMErrorCode_ ZEMVideoDenoiseImpl::Process(std::shared_ptr<ZEMRTResource>, uint8_t* frame) {
  VideoDenoiseKernel(state(), frame);
  return ZEM_OK;
}

std::shared_ptr<ZEMBlurProcessing> ZEMVideoDenoiseImpl::CreateBlurFilter() {
  return std::make_shared<ZEMBlurProcessingVECT>();
}

ZEMErrorCode_ ZEMVideoDenoiseImpl::ClearCalcCache(std::shared_ptr<ZEMRTResource>) {
  // An empty variance plane marks the V2 layout. The argument is worked out before the planes are
  // refilled, so a reset keeps the layout Init chose.
  StartPlanes(width_, height_, !variance_.empty());
  return ZEM_OK;
}

void ZEMVideoDenoiseImpl::StartPlanes(int width, int height, bool with_variance) {
  width_ = width;
  height_ = height;
  // Widened before multiplying, so a large frame can't overflow an int.
  const int64_t pixels = int64_t{width} * height;
  estimate_.assign(pixels, 0);
  // Ages start at 1 where the other planes start at 0.
  age_.assign(pixels, 1);
  variance_.assign(with_variance ? pixels : 0, 0);
  previous_.assign(pixels, 0);
  // Only resized, not cleared, unlike the planes above.
  rows_.resize(int64_t{kDenoiseRows} * width);
}

// The pointers hold only until StartPlanes runs again, as it may move the storage; take a new
// state for each frame.
DenoiseState ZEMVideoDenoiseImpl::state() {
  return {.estimate = estimate_.data(),
          .age = age_.data(),
          .variance = variance_.empty() ? nullptr : variance_.data(),
          .previous = previous_.data(),
          .rows = rows_.data(),
          .width = width_,
          .height = height_};
}

ZEMErrorCode_ ZEMVideoDenoiseImpl_V2::Init(std::shared_ptr<ZEMRTResource>, int width, int height,
                                           int) {
  StartPlanes(width, height, false);
  estimator_.Init(width, height);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMVideoDenoiseImpl_V2::Process(std::shared_ptr<ZEMRTResource>, uint8_t* frame) {
  // Comes first, so that process_noise() is asked for after the estimator has seen this frame.
  EstimateNoise(frame);
  VideoDenoiseKernel_V2(state(), process_noise(), frame);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMVideoDenoiseImpl_V2::ClearCalcCache(std::shared_ptr<ZEMRTResource> resource) {
  // The estimator has a history of its own, which the parent's reset doesn't reach.
  estimator_.Init(width(), height());
  return ZEMVideoDenoiseImpl::ClearCalcCache(resource);
}

void ZEMVideoDenoiseImpl_V2::EstimateNoise(const uint8_t* frame) { estimator_.Observe(frame); }

}  // namespace zem
