#pragma once

#include <emmintrin.h>

#include <cstdint>

#include "zem_core.h"

namespace zem {

// Pixels of few channels, the common input and output, to and from layouts with spare lanes. Planes
// follow each other without gaps, and so do pixels. Packing writes every lane.

ZEM_API void PackNCHWC2ToNC16x(const float* planes, float* pixels, int64_t pixel_count);
ZEM_API void PackNCHWC3ToNC8x(const float* planes, float* pixels, int64_t pixel_count);
ZEM_API void PackNCHWC3ToNC16x(const float* planes, float* pixels, int64_t pixel_count);
ZEM_API void UnpackNC16xToNCHWC3(const float* pixels, float* planes, int64_t pixel_count);
ZEM_API void UnpackNC16xToNCHWC2(const float* pixels, float* planes, int64_t pixel_count);
// A row of up to `lanes` planes, which lie `plane` floats apart. `lanes` is a multiple of 4.
void PackRow(const float* planes, int64_t plane, int channels, float* pixels, int lanes,
             int64_t pixel_count);
void UnpackRow(const float* pixels, int lanes, float* planes, int64_t plane, int channels,
               int64_t pixel_count);
// Cuts the fraction and keeps the low byte, without clamping. What doesn't fit 32 bits gives 0.
inline uint8_t ToByte(float value) {
  return static_cast<uint8_t>(_mm_cvttss_si32(_mm_set_ss(value)));
}
// Pixels of 1 to 4 bytes to and from planes, which lie `plane` floats apart.
void BytesToPlanes(const uint8_t* pixels, int channels, float* planes, int64_t plane,
                   int64_t pixel_count);
void PlanesToBytes(const float* planes, int64_t plane, int channels, uint8_t* pixels,
                   int64_t pixel_count);
// Widens each of n x h x w bytes to a pixel of 4.
void PackNHWCUInt8C1ToNHWC4(const uint8_t* bytes, uint32_t* pixels, int32_t n, int32_t h,
                            int32_t w);

}  // namespace zem
