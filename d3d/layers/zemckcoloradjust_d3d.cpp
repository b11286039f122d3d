/*
 * Computes the keyed colour and its alpha in one pass, from an image at t0 and a distance map at
 * t1.
 */
#include "d3d/layers/zemckcoloradjust_d3d.h"

#include "d3d/layers/effect_programs.h"

namespace zem {
namespace {

void ColorAdjust(ProgramPass& pass) {
  const Bindings& bound = pass.bound;
  const auto ramps = bound.Constants<KeyRamps>(0);
  const ChannelRows image(pass, bound.t[0], 3), map(pass, bound.t[1], 1), out(pass, bound.u[0], 4);
  const int w = pass.x.size();
  for (int y = pass.y.first; y < pass.y.end; ++y) {
    const float* distance = LoadDistances(map, y, w);
    // Spill removal fills output channels 0 to 2 and the alpha ramp fills channel 3, both from the
    // same distances, before the row is stored.
    RemoveSpillRow(ramps, image.Load(y).rgb(), distance, out[0], out[1], out[2], w);
    AlphaAdjustRow(ramps, distance, out[3], w);
    out.Store(y);
  }
}

}  // namespace

constinit const ShaderTable ckcoloradjust_rgba_shader_info = {{{"forword", kEffect<ColorAdjust>}}};

}  // namespace zem
