#include "d3d/layers/zempixelshuffle_d3d.h"

#include <xmmintrin.h>

#include "d3d/pieces.h"
#include "layers/cpu/moves.h"

namespace zem {
namespace {

// A texel holds a block of one channel, so those of four slices, transposed, are a block of texels.
void BlocksOfFour(ProgramPass& pass, const DeviceView& in, const DeviceView& out) {
  const int width = in.width;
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

  // An output slice is made of as many input slices as a block has elements.
  const int block = group * group;
  ZEMBuffFp32Proxy from = ScratchPlanes(pass, 4 * block, 1, in.width);
  ZEMBuffFp32Proxy to = ScratchPlanes(pass, 4, group, out.width);
  float* spare = pass.Scratch(4 * out.width);
  for (int z = 0; z < out.depth; ++z) {
    to.c = std::min(out.channels - 4 * z, 4);
    from.c = to.c * block;
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      ReadPlanes(PartOf(in, {0, in.width}, {y, y + 1}), z * block, {0, 1}, from, spare);
      ShufflePixels(PlanesOf(from), PlanesOf(to), group);
      WritePlanes(to, {0, group}, PartOf(out, {0, out.width}, {y * group, (y + 1) * group}), z,
                  spare);
    }
  }
}

constexpr Program kPixelShuffle = {.run = PixelShuffle, .frame = {'t', 0}};

}  // namespace

constinit const ShaderTable kPixelShuffleShaderMap = {{{"forword", kPixelShuffle}}};

}  // namespace zem
