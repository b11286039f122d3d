/*
 * Compiles the shared video loops for the baseline processor; the type of the gain passed to
 * Denoise picks the V1 or V2 formula.
 */
#include "effects/kernels/video_kernels.h"

#include "effects/kernels/video_rows.inl"

namespace zem {

void VideoDenoiseKernel(const DenoiseState& state, uint8_t* luma) {
  Denoise(state, GainV1{}, luma);
}

void VideoDenoiseKernel_V2(const DenoiseState& state, float process_noise, uint8_t* luma) {
  Denoise(state, GainV2{process_noise}, luma);
}

void LowLightKernel(const LowLightState& state, uint8_t* luma) { Brighten(state, luma); }

}  // namespace zem
