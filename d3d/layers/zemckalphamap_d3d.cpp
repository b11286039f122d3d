/*
 * Maps a matte through AlphaMapRow, row by row over whole texels, with the bounds from constant
 * slot 0. The lambda copies the bounds.
 */
#include "d3d/layers/zemckalphamap_d3d.h"

#include "d3d/layers/effect_programs.h"

namespace zem {
namespace {

void AlphaMap(ProgramPass& pass) {
  const auto bounds = pass.bound.Constants<MatteBounds>(0);
  MapTexelRows(
      pass, pass.bound.u[0],
      [=](float* out, int count, const float* in) { AlphaMapRow(bounds, in, out, count); },
      TexelsOf(pass, pass.bound.t[0]));
}

}  // namespace

constinit const ShaderTable ckalphamap_rgba_shader_info = {{{"forword", kEffect<AlphaMap>}}};

}  // namespace zem
