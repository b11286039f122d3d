#pragma once

#include <cstdint>

#include "zem_core.h"

namespace zem {

// Tells dark video from bright by the mean of a few pixels. So that the answer doesn't flicker, it
// takes two frames to change it, and a dark picture must rise well above the threshold.
class ZEM_API ZEMDetectLowLight {
 public:
  int Reset();
  // 1 in low light. `mean` may be null.
  int Detect(const uint8_t* luma, int width, int height, unsigned threshold, unsigned* mean);

 private:
  bool low_light_ = false;
  bool dark_pending_ = false;
  bool bright_pending_ = false;
};

}  // namespace zem
