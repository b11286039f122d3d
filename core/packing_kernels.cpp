#include "core/packing_kernels.h"

#include <algorithm>
#include <cstring>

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

// How many pixels may be read or written as words, four at a time. A word also covers bytes of the
// pixels behind its own, which must be among these; written in order, they overwrite them.
int64_t PixelsInWords(int channels, int64_t pixel_count) {
  const int64_t behind = (4 - 1) / channels;
  return std::max<int64_t>(pixel_count - behind, 0) / 4 * 4;
}

}  // namespace

void BytesToPlanes(const uint8_t* pixels, int channels, float* planes, int64_t plane,
                   int64_t pixel_count) {
  const __m128i byte = _mm_set1_epi32(0xFF);
  const int64_t in_words = PixelsInWords(channels, pixel_count);
  for (int64_t i = 0; i < in_words; i += 4) {
    const auto word = [=](int k) {
      int32_t bytes;
      std::memcpy(&bytes, pixels + (i + k) * channels, 4);
      return _mm_cvtsi32_si128(bytes);
    };
    __m128i rest = _mm_unpacklo_epi64(_mm_unpacklo_epi32(word(0), word(1)),
                                      _mm_unpacklo_epi32(word(2), word(3)));
    for (int ch = 0; ch < channels; ++ch, rest = _mm_srli_epi32(rest, 8)) {
      _mm_storeu_ps(planes + ch * plane + i, _mm_cvtepi32_ps(_mm_and_si128(rest, byte)));
    }
  }
  for (int64_t i = in_words; i < pixel_count; ++i) {
    for (int ch = 0; ch < channels; ++ch) planes[ch * plane + i] = pixels[i * channels + ch];
  }
}

void PlanesToBytes(const float* planes, int64_t plane, int channels, uint8_t* pixels,
                   int64_t pixel_count) {
  const __m128i byte = _mm_set1_epi32(0xFF);
  const int64_t in_words = PixelsInWords(channels, pixel_count);
  for (int64_t i = 0; i < in_words; i += 4) {
    __m128i joined = _mm_setzero_si128();
    for (int ch = channels - 1; ch >= 0; --ch) {
      const __m128i whole = _mm_cvttps_epi32(_mm_loadu_ps(planes + ch * plane + i));
      joined = _mm_or_si128(_mm_slli_epi32(joined, 8), _mm_and_si128(whole, byte));
    }
    int32_t words[4];
    _mm_storeu_si128(reinterpret_cast<__m128i*>(words), joined);
    for (int k = 0; k < 4; ++k) std::memcpy(pixels + (i + k) * channels, &words[k], 4);
  }
  for (int64_t i = in_words; i < pixel_count; ++i) {
    for (int ch = 0; ch < channels; ++ch)
      pixels[i * channels + ch] = ToByte(planes[ch * plane + i]);
  }
}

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
