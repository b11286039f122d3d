#pragma once

#include <algorithm>
#include <cstdint>

#include "zem/core/zembuff_proxy.h"

namespace zem {

// A place between pixels: its four neighbours and their weights. Neighbours outside the picture
// weigh nothing.
struct ImageSample {
  int64_t offset[4] = {};
  float weight[4] = {};
};

// All weights are 0 when less of the place than `least_coverage` lies on the picture.
inline ImageSample SampleAt(float x, float y, const ZEMBuffFp32Proxy& image,
                            double least_coverage) {
  ImageSample sample;
  // Asked while they are floats: neither NaN nor a place far away has an integer.
  if (!(x > -1 && x < image.w && y > -1 && y < image.h)) return sample;
  const int left = static_cast<int>(x) - (x < 0);
  const int top = static_cast<int>(y) - (y < 0);
  const float across[2] = {1 - (x - left), x - left};
  const float down[2] = {1 - (y - top), y - top};
  float coverage = 0;
  for (int i = 0; i < 4; ++i) {
    const int column = left + i % 2;
    const int row = top + i / 2;
    if (column < 0 || column >= image.w || row < 0 || row >= image.h) continue;
    sample.offset[i] = row * image.row_stride + column;
    sample.weight[i] = across[i % 2] * down[i / 2];
    coverage += sample.weight[i];
  }
  return coverage < least_coverage ? ImageSample() : sample;
}

inline float ReadSample(const ImageSample& sample, const float* plane) {
  float sum = 0;
  for (int i = 0; i < 4; ++i) {
    // What weighs nothing must not count, even when it isn't finite.
    if (sample.weight[i] != 0) sum += sample.weight[i] * plane[sample.offset[i]];
  }
  return sum;
}

// Fills `out`, as far as `places` reaches, with the picture as it is at the places that the first
// two channels of `places` stand for: place(value, index, size) gives the position along an axis
// for the value found at `index`.
template <typename Place>
void SampleImage(const ZEMBuffFp32Proxy& image, const ZEMBuffFp32Proxy& places,
                 const ZEMBuffFp32Proxy& out, double least_coverage, Place place) {
  constexpr int kMost = 64;  // places worked out at a time, for all channels
  ImageSample samples[kMost];
  const int width = std::min(places.w, out.w);
  const int height = std::min(places.h, out.h);
  for (int b = 0; b < out.n; ++b) {
    for (int y = 0; y < height; ++y) {
      const float* across = places.row(b, 0, y);
      const float* down = places.row(b, 1, y);
      for (int first = 0; first < width; first += kMost) {
        const int count = std::min(kMost, width - first);
        for (int i = 0; i < count; ++i) {
          const int x = first + i;
          samples[i] = SampleAt(place(across[x], x, image.w), place(down[x], y, image.h), image,
                                least_coverage);
        }
        for (int ch = 0; ch < out.c; ++ch) {
          const float* plane = image.plane(b, ch);
          float* row = out.row(b, ch, y) + first;
          for (int i = 0; i < count; ++i) row[i] = ReadSample(samples[i], plane);
        }
      }
    }
  }
}

}  // namespace zem
