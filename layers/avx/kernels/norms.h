#pragma once

#include <cstdint>

namespace zem {

// The padded rows of all planes, one behind the other. `in` may be `out`.
struct NormSets {
  const float* in;
  float* out;
  int64_t width;
  int64_t row_stride;
  int64_t rows_per_set;  // that share a mean and a variance
  int64_t rows_per_channel;
  int channels;
  float eps;
  // As in ZEMNormLayer::Learned.
  const float* factors;
  const float* addends;
  bool by_position;
};

struct NormKernels {
  // The sets from `first` to the one before `end`.
  void (*normalise)(const NormSets& sets, int64_t first, int64_t end);

  static const NormKernels kAvx, kFma;
};

}  // namespace zem
