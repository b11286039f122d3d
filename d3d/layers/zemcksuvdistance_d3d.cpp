/*
 * Writes each pixel's distance from a chroma key into a single channel. It loads three colour
 * channels per row and takes the key from constant slot 0.
 */
#include "d3d/layers/zemcksuvdistance_d3d.h"

#include "d3d/layers/effect_programs.h"

namespace zem {
namespace {

void Distance(ProgramPass& pass) {
  const auto key = pass.bound.Constants<ChromaKey>(0);
  const ChannelRows in(pass, pass.bound.t[0], 3), out(pass, pass.bound.u[0], 1);
  for (int y = pass.y.first; y < pass.y.end; ++y) {
    SuvDistanceRow<Pixels::kFloats>(key, in.Load(y).rgb(), out[0], pass.x.size());
    out.Store(y);
  }
}

}  // namespace

constinit const ShaderTable cksuvdistance_rgba_shader_info = {{{"forword", kEffect<Distance>}}};

}  // namespace zem
