/*
 * Resizes a tensor bilinearly, as the program that the shader table stores under "forword". Resize
 * places every output column between two input columns once, widens the input rows it needs to the
 * output width, and blends two widened rows into each output row. It reads the input from t0 and
 * writes to u1. Constant slot 0 gives the input size and the corner flag, slot 1 the output size.
 */
#include "d3d/layers/zembilinearupsample_d3d.h"

#include "d3d/texels.h"

namespace zem {
namespace {

void Resize(ProgramPass& pass) {
  using Place = ZEMBilinearUpsample::Place;
  const DeviceView& in = pass.bound.t[0];
  const DeviceView& out = pass.bound.u[1];
  const auto [from, align_corners] = pass.bound.Constants<BilinearInput>(0);
  const auto to = pass.bound.Constants<SizeInfo>(1);
  const int width = pass.x.size();

  Place* columns = pass.Scratch<Place>(width);
  for (int x = 0; x < width; ++x) {
    columns[x] = ZEMBilinearUpsample::PlaceBetween(x, from.width, to.width, align_corners);
  }
  float* rows[2] = {pass.Scratch(4 * width), pass.Scratch(4 * width)};
  float* spare_in = pass.Scratch(4 * from.width);
  float* spare_out = pass.Scratch(4 * width);

  for (int z = pass.z.first; z < pass.z.end; ++z) {
    // Output rows that follow each other mostly lie between the same two input rows.
    int held[2] = {-1, -1};
    // Returns input row y widened to the output width. Neighbouring rows differ in parity, so both
    // fit in the two buffers: going from rows 4 and 5 to 5 and 6, row 5 stays in rows[1] and row 6
    // replaces row 4 in rows[0]. held belongs to one slice, so it starts anew for each z.
    const auto widened = [&, in_width = from.width](int y) {
      if (std::exchange(held[y % 2], y) == y) return rows[y % 2];
      const auto* source = reinterpret_cast<const Texel*>(in.Read(y, z, 4 * in_width, spare_in));
      auto* row = reinterpret_cast<Texel*>(rows[y % 2]);
      for (int x = 0; x < width; ++x) {
        const Place place = columns[x];
        row[x] = place.part * source[place.second] + (1 - place.part) * source[place.first];
      }
      return rows[y % 2];
    };
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      const Place place =
          ZEMBilinearUpsample::PlaceBetween(y, from.height, to.height, align_corners);
      const float* upper = widened(place.first);
      const float* lower = widened(place.second);
      float* row = out.Place(y, z, 4 * width, spare_out);
      MapRows(
          row, 4 * width,
          [part = place.part](float upper, float lower) {
            return lower * part + upper * (1 - part);
          },
          upper, lower);
      out.Store(y, z, 4 * width, row);
    }
  }
}

constexpr Program kResize = {.run = Twice<Resize>, .frame = {'u', 1}};

}  // namespace

constinit const ShaderTable kBilinearUpsampleShaderMapRGBA = {{{"forword", kResize}}};

}  // namespace zem
