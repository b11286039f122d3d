#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "zem_core.h"

namespace zem {

// Measures a video's noise by how much a grid of pixels changes from frame to frame, and steers
// the factor with which the V2 denoiser weighs a change: the more noise, the less it follows one.
// It rests for a period of frames, then samples for one, and so on.
class ZEM_API NoiseEstimator {
 public:
  void Init(int width, int height);  // also starts anew; allocates only for a larger size
  void Observe(const uint8_t* luma);

  float process_noise() const { return state_.process_noise; }

 private:
  static constexpr int kPeriod = 30;
  static constexpr int kHistory = 5;

  bool Sample(const uint8_t* luma);  // false: the frame tells nothing
  void EndPeriod();
  void Steer();

  int columns_ = 0;
  int rows_ = 0;
  std::vector<uint8_t> grid_;  // the samples of the last sampled frame
  struct State {
    int rested_frames = 0;
    int sampled_frames = 0;
    float sum_of_means = 0;
    std::array<float, kHistory> history{};  // means of periods, the newest first
    int periods = 0;                        // of them
    float noise_level = 0;
    float process_noise = 0.1f;
  } state_;
};

}  // namespace zem
