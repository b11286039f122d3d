#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "zem/core/large_vector.h"
#include "zem/effects/noise_estimator.h"
#include "zem/effects/zemblurprocessing.h"
#include "zem_core.h"

namespace zem {

struct DenoiseState;

// The denoiser of one video. Each pixel has an estimate, which moves towards the new frame the
// further, the more the pixel's neighbourhood has changed.
class ZEM_API ZEMVideoDenoiseImpl {
 public:
  virtual ~ZEMVideoDenoiseImpl() = default;
  virtual ZEMErrorCode_ Init(std::shared_ptr<ZEMRTResource> resource, int width, int height,
                             int level);
  virtual ZEMErrorCode_ Process(std::shared_ptr<ZEMRTResource> resource, uint8_t* frame);
  virtual std::shared_ptr<ZEMBlurProcessing> CreateBlurFilter();
  // The next frame is a video's first. Allocates nothing.
  virtual ZEMErrorCode_ ClearCalcCache(std::shared_ptr<ZEMRTResource> resource);

 protected:
  void StartPlanes(int width, int height, bool with_variance);
  DenoiseState state();
  int width() const { return width_; }
  int height() const { return height_; }

 private:
  LargeVector<float> estimate_;
  LargeVector<float> age_;
  LargeVector<float> variance_;
  LargeVector<uint8_t> previous_;
  std::vector<uint8_t> rows_;
  int width_ = 0;
  int height_ = 0;
  std::shared_ptr<ZEMBlurProcessing> blur_;
};

// Takes a pixel that has clearly changed as it comes, and adapts to the noise that it measures.
class ZEM_API ZEMVideoDenoiseImpl_V2 : public ZEMVideoDenoiseImpl {
 public:
  ZEMErrorCode_ Init(std::shared_ptr<ZEMRTResource> resource, int width, int height,
                     int level) override;
  ZEMErrorCode_ Process(std::shared_ptr<ZEMRTResource> resource, uint8_t* frame) override;
  ZEMErrorCode_ ClearCalcCache(std::shared_ptr<ZEMRTResource> resource) override;
  virtual void EstimateNoise(const uint8_t* frame);

  float process_noise() const { return estimator_.process_noise(); }

 private:
  NoiseEstimator estimator_;
};

}  // namespace zem
