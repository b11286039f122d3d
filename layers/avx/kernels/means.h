#pragma once

#include "zem/core/zembuff_proxy.h"

namespace zem {

// Means along axes, and weighted ones of planes. Padding never counts.
struct MeanKernels {
  using View = const ZEMBuffFp32Proxy&;

  void (*over_planes)(View in, View out);
  void (*over_channels)(View in, View out);
  void (*over_height)(View in, View out);
  void (*over_width)(View in, View out);
  // `weights` has the shape of `values`.
  void (*statistics)(View values, View weights, View means, View deviations, float least_deviation);
  void (*const_statistics)(View values, float weight, View means, View deviations,
                           float least_deviation);

  static const MeanKernels kAvx, kFma;
};

}  // namespace zem
