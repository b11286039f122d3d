#pragma once

#include "layers/avx/kernels/conv.h"
#include "platform/device_view.h"

namespace zem {

// Some rows of a convolution between the device's textures, both of floats or both of halves. `in`
// and `out` give sizes only. Weights lie in texels, four outputs side by side: all products of one
// slice, then the next one's, for any number of lanes. The other arrays are filled up to a slice.
struct TexelJob : ConvJob {
  DeviceView source;
  DeviceView target;  // the wanted rows only
};

// Where 8 neighbouring columns of a strip go.
struct EightTexels {
  int at;     // in their slice
  int count;  // of those that are part of a row
};

// The routines of ConvKernels with another packer and another store. They add in the same order.
// With several groups, dense ones have whole slices on both sides.
struct TexelConvKernels {
  // `eights` has room for a strip's rows and kSpareEights more; `turned` for the four planes of an
  // input row, each filled up to a multiple of 16.
  void (*dense)(const TexelJob&, const StripLayout&, float* scratch, EightTexels* eights,
                float* turned);
  // 1x1 without stride and border. Scratch: kPointColumns texels for each slice.
  void (*points)(const TexelJob&, float* scratch);
  // The shapes of ConvKernels::depthwise. `zeros` is as long as an input row.
  void (*depthwise)(const TexelJob&, const float* zeros);
  // Any shape. The layout is that of one channel, and counts texels.
  void (*depthwise_strips)(const TexelJob&, const StripLayout&, float* scratch);

  static const TexelConvKernels kAvx, kFma, kAvx512;
};
inline constexpr int kSpareEights = 2;

}  // namespace zem
