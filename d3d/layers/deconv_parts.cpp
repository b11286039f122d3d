/*
 * Computes a deconvolution as stride_h * stride_w convolutions of stride 1, each with the weights
 * that lie a stride apart. A part yields the outputs that lie equally far apart, and together the
 * parts fill the texture. PackDeconvParts lays the weights out part after part; RunParts walks
 * through them in the same order, has Convolve compute each part into scratch memory and spreads
 * the results over u1. Both rely on the order of ForParts and on the same PackedSize step, so they
 * must change together.
 */
#include "d3d/layers/deconv_parts.h"

namespace zem {
namespace {

constexpr int64_t kChunkBytes = 256 * 1024;  // of one part's results, which are read again at once

// One axis of the part whose weights are every stride-th from the `first` on.
struct Axis {
  // With a kernel of 4, stride 2 and pad 1, the part from weight 0 has 2 taps, output 0 and input
  // (0 + 1 + 0 - 3) / 2 = -1, so its convolution gets a pad of 1. The part from weight 1 has
  // output 1, input 0 and no pad. The second remainder brings a negative first one into the range
  // from 0 to stride - 1. The choice of output makes the division for `input` exact.
  Axis(int kernel, int stride, int deconv_pad, int first)
      : taps((kernel - first - 1) / stride + 1),
        stride(stride),
        output(((kernel - 1 - first - deconv_pad) % stride + stride) % stride) {
    const int input = (output + deconv_pad + first - (kernel - 1)) / stride;  // of the first window
    pad = std::max(-input, 0);
    skipped = std::max(input, 0);
  }

  // How many of its outputs lie in front of that place.
  int Before(int place) const { return (place - output + stride - 1) / stride; }

  int taps;
  int stride;
  int output;   // the place of its first
  int pad;      // of its convolution
  int skipped;  // results of that convolution which the deconvolution's pad cuts off
};

// work(part's convolution, rows, columns, first row and column of its weights), in the order in
// which the weights lie.
template <typename Work>
void ForParts(const MatrixBuffer& deconv, Work work) {
  for (int ky = 0; ky < deconv.stride_h; ++ky) {
    for (int kx = 0; kx < deconv.stride_w; ++kx) {
      const Axis y(deconv.kernel_h, deconv.stride_h, deconv.pad_y, ky);
      const Axis x(deconv.kernel_w, deconv.stride_w, deconv.pad_x, kx);
      MatrixBuffer conv = deconv;
      // Replaces the geometry alone: channels, activation and the affine flag stay those of the
      // deconvolution.
      static_cast<ConvGeometry&>(conv) = {y.taps, x.taps, 1, 1, y.pad, x.pad, 1, 1, deconv.group};
      work(conv, y, x, ky, kx);
    }
  }
}

// Skipped columns have been computed and are passed over here, as Convolve takes a first row but
// no first column. Skipped rows were left out by RunParts.
void Interleave(const DeviceView& part, const Axis& y, const Axis& x, int first,
                const DeviceView& out) {
  const int size = out.format->texel_size();
  for (int z = 0; z < part.depth; ++z) {
    for (int row = 0; row < part.height; ++row) {
      SpreadTexels(part.row(row, z) + x.skipped * size, part.width - x.skipped, size, x.stride,
                   out.row(y.output + (first + row) * y.stride, z) + x.output * size);
    }
  }
}

void RunParts(ProgramPass& pass) {
  const Bindings& bound = pass.bound;
  const DeviceView& out = bound.u[1];
  const auto deconv = bound.Constants<MatrixBuffer>(0);
  // Room for the widest part, with its skipped columns.
  const int64_t widest = (out.width + int64_t{deconv.pad_x}) / deconv.stride_w + 2;
  const int64_t row_bytes = widest * out.depth * out.format->texel_size();
  const int rows = static_cast<int>(std::clamp<int64_t>(kChunkBytes / row_bytes, 4, 2048));
  DeviceView part = out;
  part.data = pass.Scratch<uint8_t>(std::min(rows, pass.y.size()) * row_bytes);

  // A chunk spans `rows` strides, so no part has more than `rows` rows in it and the scratch
  // memory suffices.
  for (int64_t top = pass.y.first; top < pass.y.end; top += int64_t{rows} * deconv.stride_h) {
    const int end = std::min<int64_t>(top + int64_t{rows} * deconv.stride_h, pass.y.end);
    // Made anew for each chunk, because the walk through the parts moves the weights' pointer on.
    DeviceView numbers[] = {bound.t[1], bound.t[2], bound.t[3]};
    ForParts(deconv, [&](const MatrixBuffer& conv, const Axis& y, const Axis& x, int, int) {
      // Counts within the part: with stride 2 and output 1, Before(5) is (5 - 1 + 1) / 2 = 2, for
      // the places 1 and 3.
      const int first = y.Before(top);
      part.height = y.Before(end) - first;
      part.width = x.Before(out.width) + x.skipped;
      part.row_pitch = part.width * out.format->texel_size();
      part.depth_pitch = part.row_pitch * part.height;
      if (part.height > 0 && part.width > x.skipped) {
        Convolve(pass, conv, numbers, bound.t[0], first + y.skipped, part);
        Interleave(part, y, x, first, out);
      }
      // Parts without results here must move the pointer too, or the next part would read the
      // wrong weights.
      numbers[0].data += PackedSize(conv.outputs, conv.products()) * sizeof(float);
    });
  }
}

double WorkOfParts(const Bindings& bound) {
  const auto deconv = bound.Constants<MatrixBuffer>(0);
  // The parts share the weights: 4 x 4 kernels over 16 inputs with stride 2 cost 256 / 2 / 2 = 64
  // products an output.
  return WorkOfSums(bound.u[1], deconv.products() / deconv.stride_h / deconv.stride_w);
}

template <int kSize>
void Spread(const uint8_t* from, int count, int64_t stride, uint8_t* to) {
#pragma GCC unroll 4
  for (int x = 0; x < count; ++x) std::memcpy(to + x * stride * kSize, from + x * kSize, kSize);
}

}  // namespace

constinit const Program kDeconvPartsProgram = {
    .run = RunParts, .frame = {'u', 1}, .work = WorkOfParts};

LargeVector<float> PackDeconvParts(const MatrixBuffer& deconv, std::span<const float> turned) {
  LargeVector<float> packed(PackedSize(deconv.outputs, deconv.products()));
  const int64_t kernels = deconv.inputs / deconv.group;  // of an output
  float* to = packed.data();
  ForParts(deconv, [&](const MatrixBuffer& conv, const Axis&, const Axis&, int ky, int kx) {
    for (int64_t o = 0; o < conv.outputs; ++o) {
      // Four outputs share a block of texels, one lane each, hence the steps of 4. With 8
      // products, output 5 begins at 4 * 8 + 1 = 33 and goes on at 37.
      float* lane = to + o / 4 * 4 * conv.products() + o % 4;
      for (int64_t k = o * kernels; k < (o + 1) * kernels; ++k) {
        for (int y = ky; y < deconv.kernel_h; y += deconv.stride_h) {
          for (int x = kx; x < deconv.kernel_w; x += deconv.stride_w, lane += 4)
            *lane = turned[(k * deconv.kernel_h + y) * deconv.kernel_w + x];
        }
      }
    }
    to += PackedSize(conv.outputs, conv.products());
  });
  return packed;
}

// Sizes other than 16 are taken as 8, so a texel must have one of these two.
void SpreadTexels(const uint8_t* from, int count, int texel_size, int stride, uint8_t* to) {
  (texel_size == 16 ? Spread<16> : Spread<8>)(from, count, stride, to);
}

}  // namespace zem
