/*
 * Spreads blocks of channels over blocks of group x group texels. PixelShuffle reads the group
 * from the constants and gives 2 to BlocksOfFour, which transposes texels directly, while other
 * sizes go through scratch planes. The bands count input rows, and input row y fills just the
 * output rows from y * group to y * group + group - 1, so bands don't write the same rows.
 */
#include "d3d/layers/zempixelshuffle_d3d.h"

#include <xmmintrin.h>

#include "d3d/pieces.h"

namespace zem {
namespace {

// A texel holds a block of one channel, so those of four slices, transposed, are a block of texels.
void BlocksOfFour(ProgramPass& pass, const DeviceView& in, const DeviceView& out) {
  const int width = in.width;
  // Four input rows of 4 * width floats come first, then at 16 * width and 24 * width two output
  // rows of twice that length.
  float* spare = pass.Scratch(32 * width);
  for (int z = 0; z < out.depth; ++z) {
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      const float* from[4];
      for (int k = 0; k < 4; ++k) from[k] = in.Read(y, 4 * z + k, 4 * width, spare + 4 * k * width);
      float* upper = out.Place(2 * y, z, 8 * width, spare + 16 * width);
      float* lower = out.Place(2 * y + 1, z, 8 * width, spare + 24 * width);
      for (int i = 0; i < 4 * width; i += 4) {
        __m128 a = _mm_loadu_ps(from[0] + i), b = _mm_loadu_ps(from[1] + i);
        __m128 c = _mm_loadu_ps(from[2] + i), d = _mm_loadu_ps(from[3] + i);
        // Texel x of slice 4 * z + k holds the four places of output channel 4 * z + k; afterwards
        // a is the upper left texel, b the upper right, c the lower left and d the lower right.
        _MM_TRANSPOSE4_PS(a, b, c, d);
        _mm_storeu_ps(upper + 2 * i, a);
        _mm_storeu_ps(upper + 2 * i + 4, b);
        _mm_storeu_ps(lower + 2 * i, c);
        _mm_storeu_ps(lower + 2 * i + 4, d);
      }
      out.Store(2 * y, z, 8 * width, upper);
      out.Store(2 * y + 1, z, 8 * width, lower);
    }
  }
}

void PixelShuffle(ProgramPass& pass) {
  const DeviceView& in = pass.bound.t[0];
  const DeviceView& out = pass.bound.u[0];
  const int group = pass.bound.Constants<GroupWords>(0).group;
  if (group == 2) return BlocksOfFour(pass, in, out);

  // An output slice is made of as many input slices as a block has elements. Their rows become
  // texels again for each place in the block.
  const int block = group * group;
  const int width = in.width;
  ZEMBuffFp32Proxy from = ScratchPlanes(pass, 4 * block, 1, width);
  float* spare = pass.Scratch(4 * out.width);
  float* place = pass.Scratch(4 * width);
  for (int z = 0; z < out.depth; ++z) {
    // With 6 output channels the second slice has 2 lanes, so group 3 reads 18 planes there, not
    // 36.
    const int lanes = std::min(out.channels - 4 * z, 4);
    from.c = lanes * block;
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      ReadPlanes(PartOf(in, {0, width}, {y, y + 1}), z * block, {0, 1}, from, spare);
      for (int down = 0; down < group; ++down) {
        float* row = out.Place(y * group + down, z, 4 * out.width, spare);
        for (int across = 0; across < group; ++across) {
          // Lanes lie block planes apart: for group 3, down 1 and across 2, four lanes are planes
          // 5, 14, 23 and 32.
          RowsToTexels(from.plane(0, down * group + across), block * from.plane_stride, lanes,
                       width, place);
          Texel* to = reinterpret_cast<Texel*>(row) + across;
          for (int x = 0; x < width; ++x) to[x * group] = reinterpret_cast<const Texel*>(place)[x];
        }
        out.Store(y * group + down, z, 4 * out.width, row);
      }
    }
  }
}

constexpr Program kPixelShuffle = {.run = PixelShuffle, .frame = {'t', 0}};

}  // namespace

constinit const ShaderTable kPixelShuffleShaderMap = {{{"forword", kPixelShuffle}}};

}  // namespace zem
