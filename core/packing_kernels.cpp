#include "core/packing_kernels.h"

namespace zem {
namespace {

template <int kChannels, int kLanes>
void Pack(const float* planes, float* pixels, int64_t pixel_count) {
  for (int64_t i = 0; i < pixel_count; ++i) {
    float* pixel = pixels + i * kLanes;
    for (int lane = 0; lane < kChannels; ++lane) pixel[lane] = planes[lane * pixel_count + i];
    for (int lane = kChannels; lane < kLanes; ++lane) pixel[lane] = 0.0f;
  }
}

template <int kChannels, int kLanes>
void Unpack(const float* pixels, float* planes, int64_t pixel_count) {
  for (int64_t i = 0; i < pixel_count; ++i) {
    for (int lane = 0; lane < kChannels; ++lane) {
      planes[lane * pixel_count + i] = pixels[i * kLanes + lane];
    }
  }
}

}  // namespace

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
