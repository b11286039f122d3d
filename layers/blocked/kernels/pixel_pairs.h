#pragma once

#include "layers/blocked/kernels/blocked_kernels.h"

namespace zem {

// Kernels for blocks of 4 that fill a vector of 8 with two pixels. GetKernels picks.
struct PixelPairKernels {
  using Image = const BlockedImage<4>&;

  // 3x3 at stride 1 with its bias and its border, on pictures of one block. `scratch` takes one of
  // the input's rows and one of the output's.
  void (*depthwise3x3)(Image in, Image out, Band rows, int pad_y, int pad_x, const float* weights,
                       const float* bias, float* scratch);
  // They take two tiles at a time, so every point has room for one pixel behind its last block.
  BlockedKernels<4>::Tiles tiles3x3, tiles5x5;

  static const PixelPairKernels kAvx, kFma;
};

}  // namespace zem
