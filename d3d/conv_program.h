#pragma once

#include "layers/avx/kernels/conv.h"
#include "platform/device_program.h"

// The one program behind all convolutions on the device. It reads the input at t0 and writes u0.
// Its numbers are floats in every mode, in textures with a slice or a row for every four outputs:
//
//   t1  weights: a texel for each product of a sum, in the order of the layer's own array
//   t2  biases
//   t3  factors or slopes, where the MatrixBuffer at b0 asks for them
namespace zem {

// With several groups, a layer is depthwise or its groups have whole slices on both sides.
struct MatrixBuffer : ConvGeometry {
  int32_t inputs = 0;  // channels
  int32_t outputs = 0;
  int32_t affine = 0;  // 1: sum x factor + bias; 0: sums begin with the bias
  LastStep::Activation activation = LastStep::kNone;
  float slope = 1;
  float low = 0;
  float high = 0;

  bool depthwise() const { return group == inputs && group == outputs; }
  bool in_whole_slices() const { return inputs / group % 4 == 0 && outputs / group % 4 == 0; }
  int64_t products() const { return int64_t{inputs} / group * kernel_h * kernel_w; }
};

void RunConvolution(ProgramPass& pass);
double WorkOfConvolution(const Bindings& bound);

// It computes all columns and slices of its rows, whatever the groups cover of those.
constexpr Program ConvProgram(Extent3 group = Program().group) {
  return {.group = group, .run = RunConvolution, .frame = {'u', 0}, .work = WorkOfConvolution};
}
inline constexpr Program kConvProgram = ConvProgram();

// For programs of several convolutions: some rows of one, from the `first` on. `numbers` are its
// three views; `rows` shows nothing else, and its size decides how far the border reaches on the
// right and below. The pass is a copy, so that all calls use the same scratch memory.
void Convolve(ProgramPass pass, const MatrixBuffer& conv, const DeviceView* numbers,
              const DeviceView& in, int first, const DeviceView& rows);
// The `work` of a texture of sums.
double WorkOfSums(const DeviceView& out, int64_t products);
// Some rows of every slice.
DeviceView RowsOf(const DeviceView& view, Band rows);

}  // namespace zem
