/*
 * Turns a map of key distances into alpha, one row at a time. The ramps come from constant slot 0,
 * and both the map and the output use a single channel.
 */
#include "d3d/layers/zemckalphaadjust_d3d.h"

#include "d3d/layers/effect_programs.h"

namespace zem {
namespace {

void AlphaAdjust(ProgramPass& pass) {
  const auto ramps = pass.bound.Constants<KeyRamps>(0);
  const ChannelRows map(pass, pass.bound.t[0], 1), out(pass, pass.bound.u[0], 1);
  const int w = pass.x.size();
  for (int y = pass.y.first; y < pass.y.end; ++y) {
    AlphaAdjustRow(ramps, LoadDistances(map, y, w), out[0], w);
    out.Store(y);
  }
}

}  // namespace

constinit const ShaderTable ckalphaadjust_rgba_shader_info = {{{"forword", kEffect<AlphaAdjust>}}};

}  // namespace zem
