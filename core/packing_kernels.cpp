#include "core/packing_kernels.h"

#include <xmmintrin.h>

#include <algorithm>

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

// work(first of four channels, first of four pixels). Planes often lie a power of two apart, where
// the first cache holds a few at a time, so each four channels get a run of pixels.
template <class Work>
void ForFours(int channels, int64_t pixel_count, Work work) {
  constexpr int64_t kRun = 64;
  for (int64_t start = 0; start < pixel_count; start += kRun) {
    for (int first = 0; first < channels; first += 4) {
      for (int64_t i = start; i + 4 <= std::min(start + kRun, pixel_count); i += 4) work(first, i);
    }
  }
}

}  // namespace

void PackRow(const float* planes, int64_t plane, int channels, float* pixels, int lanes,
             int64_t pixel_count) {
  ForFours(lanes, pixel_count, [=](int first, int64_t i) {
    __m128 v[4];
#pragma GCC unroll 4
    for (int ch = 0; ch < 4; ++ch) {
      v[ch] = first + ch < channels ? _mm_loadu_ps(planes + (first + ch) * plane + i)
                                    : _mm_setzero_ps();
    }
    _MM_TRANSPOSE4_PS(v[0], v[1], v[2], v[3]);
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k) _mm_storeu_ps(pixels + (i + k) * lanes + first, v[k]);
  });
  for (int64_t i = pixel_count / 4 * 4; i < pixel_count; ++i) {
    for (int lane = 0; lane < lanes; ++lane)
      pixels[i * lanes + lane] = lane < channels ? planes[lane * plane + i] : 0;
  }
}

void UnpackRow(const float* pixels, int lanes, float* planes, int64_t plane, int channels,
               int64_t pixel_count) {
  ForFours(channels, pixel_count, [=](int first, int64_t i) {
    __m128 v[4];
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k) v[k] = _mm_loadu_ps(pixels + (i + k) * lanes + first);
    _MM_TRANSPOSE4_PS(v[0], v[1], v[2], v[3]);
#pragma GCC unroll 4
    for (int ch = 0; ch < 4; ++ch) {
      if (first + ch < channels) _mm_storeu_ps(planes + (first + ch) * plane + i, v[ch]);
    }
  });
  for (int64_t i = pixel_count / 4 * 4; i < pixel_count; ++i) {
    for (int lane = 0; lane < channels; ++lane) planes[lane * plane + i] = pixels[i * lanes + lane];
  }
}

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
