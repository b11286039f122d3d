#pragma once

#include <vector>

#include "layers/avx/kernels/conv.h"

namespace zem {

// Where a strip's taps lie, and what that was found for. A convolution keeps them, since thousands
// take their time, and the threads have the last run's in their caches.
struct TapPlaces {
  ConvGeometry geometry = {};
  int64_t run = 0, pitch = 0, plane = 0;
  std::vector<int64_t> places;
};

// How the general kernels walk a convolution: strips of rows that, packed, fit in the cache.
struct StripPlan {
  int rows = 0;  // of the output, in a strip
  int64_t scratch = 0;
  StripLayout layout = {};

  // For strips of at most `most` rows. A layout for narrow outputs needs no flat rows. The layout
  // points into `taps`.
  StripPlan(const ConvJob& job, bool narrow, int most, TapPlaces& taps);
  // For an input that isn't planes, and is always packed. `places` has room for all taps.
  StripPlan(const ConvJob& job, int most, int64_t* places);

 private:
  void ReadInPlace(const ConvJob& job, bool narrow, int most);
  void PackStrips(const ConvJob& job, bool narrow, int most);
  void FindPlaces(const ConvJob& job, int64_t* place);
};

}  // namespace zem
