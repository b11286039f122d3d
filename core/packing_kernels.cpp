#include "core/packing_kernels.h"

#include <xmmintrin.h>

namespace zem {
namespace {

// Four pixels at a time, in SSE, which every x86-64 has.
template <int kChannels, int kLanes>
void Pack(const float* planes, float* pixels, int64_t pixel_count) {
  const __m128 zero = _mm_setzero_ps();
  int64_t i = 0;
  for (; i + 4 <= pixel_count; i += 4) {
    __m128 v[4] = {zero, zero, zero, zero};
#pragma GCC unroll 4
    for (int ch = 0; ch < kChannels; ++ch) v[ch] = _mm_loadu_ps(planes + ch * pixel_count + i);
    _MM_TRANSPOSE4_PS(v[0], v[1], v[2], v[3]);
#pragma GCC unroll 16
    for (int at = 0; at < 4 * kLanes; at += 4) {
      _mm_storeu_ps(pixels + i * kLanes + at, at % kLanes == 0 ? v[at / kLanes] : zero);
    }
  }
  for (; i < pixel_count; ++i) {
    float* pixel = pixels + i * kLanes;
    for (int lane = 0; lane < kChannels; ++lane) pixel[lane] = planes[lane * pixel_count + i];
    for (int lane = kChannels; lane < kLanes; ++lane) pixel[lane] = 0.0f;
  }
}

template <int kChannels, int kLanes>
void Unpack(const float* pixels, float* planes, int64_t pixel_count) {
  int64_t i = 0;
  for (; i + 4 <= pixel_count; i += 4) {
    __m128 v[4];
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k) v[k] = _mm_loadu_ps(pixels + (i + k) * kLanes);
    _MM_TRANSPOSE4_PS(v[0], v[1], v[2], v[3]);
#pragma GCC unroll 4
    for (int ch = 0; ch < kChannels; ++ch) _mm_storeu_ps(planes + ch * pixel_count + i, v[ch]);
  }
  for (; i < pixel_count; ++i) {
    for (int lane = 0; lane < kChannels; ++lane) {
      planes[lane * pixel_count + i] = pixels[i * kLanes + lane];
    }
  }
}

}  // namespace

void PackNCHWC2ToNC16x(const float* planes, float* pixels, int64_t pixel_count) {
  Pack<2, 16>(planes, pixels, pixel_count);
}

void PackNCHWC3ToNC8x(const float* planes, float* pixels, int64_t pixel_count) {
  Pack<3, 8>(planes, pixels, pixel_count);
}

void PackNCHWC3ToNC16x(const float* planes, float* pixels, int64_t pixel_count) {
  Pack<3, 16>(planes, pixels, pixel_count);
}

void UnpackNC16xToNCHWC3(const float* pixels, float* planes, int64_t pixel_count) {
  Unpack<3, 16>(pixels, planes, pixel_count);
}

void UnpackNC16xToNCHWC2(const float* pixels, float* planes, int64_t pixel_count) {
  Unpack<2, 16>(pixels, planes, pixel_count);
}

void PackNHWCUInt8C1ToNHWC4(const uint8_t* bytes, uint32_t* pixels, int32_t n, int32_t h,
                            int32_t w) {
  const int64_t count = int64_t{n} * h * w;
  for (int64_t i = 0; i < count; ++i) pixels[i] = bytes[i];
}

}  // namespace zem
