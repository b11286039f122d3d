#pragma once

#include "platform/device_program.h"

// The device's denoiser: one frame in one pass.
namespace zem {

// Its writable buffers, with one element for each pixel: five of floats, two of bytes. The upload
// is only read, since its pixels are other threads' neighbours.
enum DenoiseSlot {
  kBlurredSlot,
  kAgeSlot,
  kGainSlot,
  kEstimateSlot,
  kVarianceSlot,
  kResultSlot,
  kUploadSlot
};

// In b0.
struct alignas(16) DenoiseParams {
  int32_t width;
  int32_t height;
  int32_t first_frame;  // the floats count as 0
  int32_t zero = 0;
};

extern const Program g_denoise_program;

}  // namespace zem
