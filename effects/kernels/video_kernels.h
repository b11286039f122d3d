#pragma once

#include <cstdint>
#include <cstring>

// The loops of the video engines. They stand once, in video_rows.inl, and are compiled for the
// baseline and for AVX2; both forms give the same bytes. Luma planes have no padding.
namespace zem {

// What the denoiser remembers of each pixel. A frame's time goes into moving these planes, so
// there are as few and as narrow ones as the formulas allow.
struct DenoiseState {
  float* estimate;
  float* age;         // as the next frame needs it, which saves a plane of gains; starts at 1
  float* variance;    // V1 only
  uint8_t* previous;  // the last frame, smoothed
  uint8_t* rows;      // scratch, kDenoiseRows x width
  int width;
  int height;
};
inline constexpr int kDenoiseRows = 3;

struct LowLightState {
  const uint8_t* table;  // finished pixels, [value][local mean]
  uint8_t* rows;         // scratch, kLowLightRows x width
  uint16_t* places;      // scratch, width
  int width;
  int height;
};
inline constexpr int kLowLightRows = 2;

void VideoDenoiseKernel(const DenoiseState& state, uint8_t* luma);
void VideoDenoiseKernel_V2(const DenoiseState& state, float process_noise, uint8_t* luma);
void LowLightKernel(const LowLightState& state, uint8_t* luma);

// Ask UseAvx2() first.
void VideoDenoiseKernelAVX2(const DenoiseState& state, uint8_t* luma);
void VideoDenoiseKernelAVX2_V2(const DenoiseState& state, float process_noise, uint8_t* luma);
void LowLightKernelAVX2(const LowLightState& state, uint8_t* luma);

}  // namespace zem
