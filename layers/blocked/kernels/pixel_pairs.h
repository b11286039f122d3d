#pragma once

#include "layers/blocked/kernels/blocked_kernels.h"

namespace zem {

// Kernels for blocks of 4 that fill a vector of 8 with two pixels. GetKernels picks.
struct PixelPairKernels {
  using Image = const BlockedImage<4>&;

  // 3x3 at stride 1 and 2 with its bias and its border, on pictures of one block. `scratch` takes
  // one of the input's rows and one of the output's.
  void (*depthwise3x3[2])(Image in, Image out, Band rows, int pad_y, int pad_x,
                          const float* weights, const float* bias, float* scratch);

  static const PixelPairKernels kAvx, kFma;
};

}  // namespace zem
