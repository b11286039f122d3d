#include "d3d/layers/zempermute_d3d.h"

#include "d3d/pieces.h"
#include "layers/cpu/moves.h"

namespace zem {
namespace {

// Channels stay channels, so texels stay whole.
void MoveTexels(ProgramPass& pass, const DeviceView& in, const DeviceView& out, int h_dim,
                int w_dim) {
  const int width = out.width;
  float* spare_in = pass.Scratch(4 * int64_t{in.width} * in.height);
  float* spare_out = pass.Scratch(4 * width);
  const int64_t down = h_dim == 1 ? in.width : 1;
  const int64_t across = w_dim == 1 ? in.width : 1;
  const DeviceView source = AsOneRow(in, {0, in.height});
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    const auto* slice =
        reinterpret_cast<const Texel*>(source.Read(0, z, source.row_floats(), spare_in));
    for (int y = 0; y < out.height; ++y) {
      float* row = out.Place(y, z, 4 * width, spare_out);
      for (int x = 0; x < width; ++x) {
        reinterpret_cast<Texel*>(row)[x] = slice[y * down + x * across];
      }
      out.Store(y, z, 4 * width, row);
    }
  }
}

// Some output slices are made of a range along the input axis that becomes the channels.
void Permute(ProgramPass& pass) {
  const DeviceView& in = pass.bound.t[0];
  const DeviceView& out = pass.bound.u[0];
  const auto [w_dim, h_dim, c_dim] = pass.bound.Constants<PermuteWords>(0);
  if (c_dim == 0 && w_dim * h_dim == 2) return MoveTexels(pass, in, out, h_dim, w_dim);

  // Short pieces of rows would cost more calls than they save misses.
  const int step = std::min(c_dim == 2 ? 16 : 1, pass.z.size());
  int sides[3] = {in.channels, in.height, in.width};
  sides[c_dim] = 4 * step;
  // With a row more, planes of 64 x 64 don't push each other out of the cache.
  const ZEMBuffFp32Proxy from = ScratchPlanes(pass, sides[0], sides[1] + 1, sides[2]);
  const ZEMBuffFp32Proxy to = ScratchPlanes(pass, 4 * step, out.height, out.width);
  float* spare = pass.Scratch(4 * std::max(in.width, out.width));
  for (int z = pass.z.first; z < pass.z.end; z += step) {
    Band box[3] = {{0, in.channels}, {0, in.height}, {0, in.width}};
    box[c_dim] = {4 * z, std::min(4 * std::min(z + step, pass.z.end), out.channels)};
    ZEMBuffFp32Proxy read = Shrunk(from, box[0].size(), box[1].size() + 1, box[2].size());
    --read.h;
    const ZEMBuffFp32Proxy made = Shrunk(to, box[c_dim].size(), out.height, out.width);
    ReadPlanes(PartOf(in, box[2], box[1]), box[0].first / 4, {0, read.h}, read, spare);
    PermuteAxes(PlanesOf(read), PlanesOf(made), c_dim, h_dim, w_dim);
    WritePlanes(made, {0, made.h}, out, z, spare);
  }
}

constexpr Program kPermute = {.run = Permute, .frame = {'u', 0}, .deal = Program::kSlices};

}  // namespace

constinit const ShaderTable kPremuteShaderMap = {{{"forword", kPermute}}};

}  // namespace zem
