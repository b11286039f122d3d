#include "d3d/layers/zemreshape_d3d.h"

#include "d3d/pieces.h"

namespace zem {
namespace {

// Planes without padding are the same in every shape. Input slices are turned into such planes
// until there is enough for the next output slice.
void Reshape(ProgramPass& pass) {
  constexpr int kPiece = 512;  // texels, of which halves are widened at a time
  const DeviceView in = AsOneRow(pass.bound.u[0], {0, pass.bound.u[0].height});
  const DeviceView out = AsOneRow(pass.bound.u[1], {0, pass.bound.u[1].height});
  const int64_t in_slice = in.row_floats();
  const int64_t out_slice = out.row_floats();
  // A share may begin almost a slice into the input, and end as far before the end of another.
  float* flat = pass.Scratch(2 * in_slice + out_slice);
  float* spare = pass.Scratch(4 * kPiece);

  int next = pass.z.first * out_slice / in_slice;  // input slice
  int64_t held = next * in_slice;                  // the element that `flat` begins with
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    const int lanes = std::min(out.channels - 4 * z, 4);
    const int64_t first = z * out_slice;
    const int64_t end = first + int64_t{lanes} * out.width;
    if (const int64_t left = next * in_slice - first; left >= 0 && next * in_slice < end) {
      std::memmove(flat, flat + (first - held), left * sizeof(float));
      held = first;
    }
    for (; next * in_slice < end; ++next) {
      for (int x = 0; x < in.width; x += kPiece) {
        const int count = std::min(kPiece, in.width - x);
        TexelsToRows(in.Read(0, next, 4 * count, spare, 4 * x), count, in.channels - 4 * next,
                     flat + (next * in_slice - held) + x, in.width);
      }
    }
    for (int x = 0; x < out.width; x += kPiece) {
      const int count = std::min(kPiece, out.width - x);
      float* texels = out.Place(0, z, 4 * count, spare, 4 * x);
      RowsToTexels(flat + (first - held) + x, out.width, lanes, count, texels);
      out.Store(0, z, 4 * count, texels, 4 * x);
    }
  }
}

constexpr Program kReshape = {.run = Reshape, .frame = {'u', 1}, .deal = Program::kSlices};

}  // namespace

constinit const ShaderTable kReshapeShaderMapRGBA = {{{"forword", kReshape}}};

}  // namespace zem
