#pragma once

#include <cstdint>
#include <memory>

#include "zem/core/zembuff_proxy.h"

namespace zem {

// The last frames of a stream, each one plane.
struct ZEM_API FrameRing {
  std::shared_ptr<float[]> frames;  // `length` slots of h * w floats
  uint32_t length = 0;
  int32_t h = 0;
  int32_t w = 0;
  uint32_t position = 0;  // the newest frame's slot, plus `length` from the second round on
  uint32_t count = 0;     // of the frames that are there

  // Starts anew when frames of another size come.
  void Fit(uint32_t new_length, int32_t new_h, int32_t new_w);
  void Add(const ZEMBuffFp32Proxy& frame);
  void Clear() { count = 0; }

  int64_t frame_size() const { return int64_t{h} * w; }
  // The newest one has age 0, the oldest count - 1.
  float* Frame(uint32_t age) const {
    return frames.get() + (position - age) % length * frame_size();
  }
};

}  // namespace zem
