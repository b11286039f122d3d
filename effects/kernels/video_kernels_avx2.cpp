#include "effects/kernels/video_kernels.h"

#pragma GCC target("avx2")

#include "effects/kernels/video_rows.inl"

namespace zem {

void VideoDenoiseKernelAVX2(const DenoiseState& state, uint8_t* luma) {
  Denoise(state, GainV1{}, luma);
}

void VideoDenoiseKernelAVX2_V2(const DenoiseState& state, float process_noise, uint8_t* luma) {
  Denoise(state, GainV2{process_noise}, luma);
}

void LowLightKernelAVX2(const LowLightState& state, uint8_t* luma) { Brighten(state, luma); }

}  // namespace zem
