#include "zem/effects/noise_estimator.h"

#include <algorithm>

namespace zem {
namespace {

constexpr int kMotion = 400;  // squared changes from here on aren't noise
constexpr float kNoiseFloor = 1;
constexpr float kStep = 0.002f;  // of the factor in one frame

}  // namespace

// One pixel of every 4 x 4 in the upper third.
void NoiseEstimator::Init(int width, int height) {
  columns_ = width / 4;
  rows_ = height / 4 / 3;
  grid_.assign(int64_t{columns_} * rows_, 0);
  state_ = {};
}

void NoiseEstimator::Observe(const uint8_t* luma) {
  if (state_.rested_frames < kPeriod) {
    ++state_.rested_frames;
  } else if (!Sample(luma)) {
    return;
  }
  if (state_.sampled_frames == kPeriod) EndPeriod();
  Steer();
}

bool NoiseEstimator::Sample(const uint8_t* luma) {
  int64_t sum = 0;
  int64_t count = 0;
  const int64_t columns = columns_;
  for (int y = 0; y < rows_; ++y) {
    // Four rows down where the width is a multiple of 4. Elsewhere the grid leans, which noise
    // doesn't mind.
    const uint8_t* const row = luma + y * 16 * columns;
    uint8_t* const before = grid_.data() + y * columns;
    for (int x = 0; x < columns; ++x) {
      const int change = row[4 * x] - before[x];
      before[x] = row[4 * x];
      const bool noise = change * change < kMotion;
      sum += noise ? change * change : 0;
      count += noise;
    }
  }
  // A period's first frame meets the grid of the period before: it counts as 0.
  if (state_.sampled_frames > 0) {
    if (count == 0) return false;
    state_.sum_of_means += static_cast<float>(sum) / static_cast<float>(count);
  }
  ++state_.sampled_frames;
  return true;
}

// Until the history is full all periods weigh the same, then newer ones more.
void NoiseEstimator::EndPeriod() {
  std::shift_right(state_.history.begin(), state_.history.end(), 1);
  state_.history[0] = state_.sum_of_means / kPeriod;
  state_.periods = std::min(state_.periods + 1, kHistory);
  float sum = 0;
  int weights = 0;
  for (int i = 0; i < state_.periods; ++i) {
    const int weight = state_.periods < kHistory ? 1 : kHistory - i;
    sum += weight * state_.history[i];
    weights += weight;
  }
  state_.noise_level = sum / weights;
  state_.rested_frames = 0;
  state_.sampled_frames = 0;
  state_.sum_of_means = 0;
}

void NoiseEstimator::Steer() {
  if (state_.noise_level <= kNoiseFloor) return;
  const float target = std::clamp(1 / (state_.noise_level * 1.7f + 8.3f), 0.05f, 1.0f);
  if (target - state_.process_noise > kStep) {
    state_.process_noise += kStep;
  } else if (state_.process_noise - target > kStep) {
    state_.process_noise -= kStep;
  }
}

}  // namespace zem
