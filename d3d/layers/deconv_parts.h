#pragma once

#include "d3d/layers/device_conv.h"

// A deconvolution without its canvas, most of which is 0. Outputs that lie a stride apart find the
// input under the same weights, so each such part of the turned kernel is a small convolution of
// the input itself, and their results interleave.
namespace zem {

// It binds what kConvProgram binds, but writes u1. The MatrixBuffer has the deconvolution's own
// kernel, stride and pad, and no stride is longer than the kernel.
extern const Program kDeconvPartsProgram;

// The program's weights, from those of the inner convolution.
LargeVector<float> PackDeconvParts(const MatrixBuffer& deconv, std::span<const float> turned);

// Texels of floats or halves, as they are, to places a stride apart.
void SpreadTexels(const uint8_t* from, int count, int texel_size, int stride, uint8_t* to);

}  // namespace zem
