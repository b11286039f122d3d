/*
 * Judges from a sparse sample of the luma plane whether a video is dark, and remembers earlier
 * calls so that brightness hovering near the threshold doesn't flip the answer.
 */
#include "zem/effects/zemdetectlowlight.h"

#include <algorithm>

#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr unsigned kHysteresis = 25;

unsigned GridMean(const uint8_t* luma, int width, int height) {
  unsigned sum = 0;
  unsigned count = 0;
  // Steps of a fifth: height 720 reads rows 0, 144, 288, 432 and 576. The minimum of 1 keeps a
  // side under 5 from looping forever.
  for (int64_t y = 0; y < height; y += std::max(height / 5, 1)) {
    for (int64_t x = 0; x < width; x += std::max(width / 5, 1)) {
      sum += luma[y * width + x];
      ++count;
    }
  }
  return sum / count;
}

}  // namespace

int ZEMDetectLowLight::Reset() {
  *this = {};
  return 0;
}

int ZEMDetectLowLight::Detect(const uint8_t* luma, int width, int height, unsigned threshold,
                              unsigned* mean) {
  if (!luma || width < 1 || height < 1) {
    ZEM_LOG(kLogError, "zem.ZEMDetectLowLight",
            "ERROR: the source is not exist or width & height is less than 0");
    return 0;
  }
  const unsigned brightness = GridMean(luma, width, height);
  if (mean) *mean = brightness;
  // With threshold 60, a mean of 50 sets dark_pending_ and lifts the limit to 85, so a following
  // 70 still counts as dark and turns low_light_ on.
  if (brightness >= threshold + (dark_pending_ ? kHysteresis : 0)) {
    if (bright_pending_) dark_pending_ = low_light_ = false;
    bright_pending_ = true;
  } else if (dark_pending_) {
    low_light_ = true;
    bright_pending_ = false;
  } else {
    dark_pending_ = true;
  }
  return low_light_;
}

}  // namespace zem
