#pragma once

#include <vector>

#include "layers/avx/kernels/conv.h"

namespace zem {

// How the general kernels walk a convolution: strips of rows that, packed, fit in the cache.
struct StripPlan {
  int rows = 0;  // of the output, in a strip
  int64_t scratch = 0;
  StripLayout layout = {};

  // For strips of at most `most` rows. A layout for narrow outputs needs no flat rows. The layout
  // points into `places`, which the next run may find as they are.
  StripPlan(const ConvJob& job, bool narrow, int most, std::vector<int64_t>& places);
  // For an input that isn't planes, and is always packed. `places` has room for all taps.
  StripPlan(const ConvJob& job, int most, int64_t* places);

 private:
  void ReadInPlace(const ConvJob& job, bool narrow, int most);
  void PackStrips(const ConvJob& job, bool narrow, int most);
  void FindPlaces(const ConvJob& job, int64_t* place);
};

}  // namespace zem
