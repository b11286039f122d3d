#pragma once

#include "d3d/layers/effect_programs.h"
#include "d3d/layers/zemfilter_d3d.h"
#include "d3d/row_cache.h"
#include "layers/cpu/mirrored_tap.h"

namespace zem {
namespace {

// Filters the map whose rows fill(y, row) gives into u0, with the weights of u1 and the KernelSize
// of b0.
template <typename Fill>
void FilterRows(ProgramPass& pass, Fill fill) {
  const Bindings& bound = pass.bound;
  const auto [kernel_w, kernel_h] = bound.Constants<KernelSize>(0);
  const int count = bound.u[1].width;
  const FilterTaps taps = {kernel_w, kernel_h, bound.u[1].Read(0, 0, count, pass.Scratch(count))};
  const int w = pass.x.size(), h = bound.u[0].height;
  // Mirrored, the taps of an even kernel reach a row further up.
  RowCache map(pass, std::min(kernel_h | 1, h), w, fill);
  const ChannelRows out(pass, bound.u[0], 1);
  const float** window = pass.Scratch<const float*>(kernel_h);
  const int above = (kernel_h - 1) / 2;
  for (int y = pass.y.first; y < pass.y.end; ++y) {
    for (int i = 0; i < kernel_h; ++i) window[i] = map[MirroredTap(y, i - above, h)];
    FilterRow(
        taps, [&](int dy) { return window[above + dy]; },
        [&](int x, int dx) { return MirroredTap(x, dx, w); }, out[0], w);
    out.Store(y);
  }
}

}  // namespace
}  // namespace zem
