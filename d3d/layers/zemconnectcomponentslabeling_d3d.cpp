/*
 * Labels the connected regions of a single-channel mask. Each foreground pixel starts as its own
 * parent in an integer buffer at u1, the twin's JoinRegions links the parents, and the roots are
 * then written out as floats.
 */
#include "d3d/layers/zemconnectcomponentslabeling_d3d.h"

#include "d3d/layers/effect_programs.h"

namespace zem {
namespace {

using Twin = ZEMConnectComponentsLabeling;

void LabelRegions(ProgramPass& pass) {
  const Bindings& bound = pass.bound;
  const int w = pass.x.size(), h = pass.y.size();
  int* parents = reinterpret_cast<int*>(bound.u[1].row(0, 0));
  const ChannelRows in(pass, bound.t[0], 1), out(pass, bound.u[0], 1);
  for (int y = 0; y < h; ++y) {
    const float* row = in.Load(y)[0];
    // A parent is a pixel's index over the whole image: in an image 10 wide, x = 3 and y = 2 give
    // 23.
    for (int x = 0; x < w; ++x) parents[y * w + x] = row[x] > 0 ? y * w + x : Twin::kBackground;
  }
  Twin::JoinRegions(parents, h, w);
  float* zeros = pass.Scratch(4 * w);
  std::fill_n(zeros, 4 * w, 0.0f);
  for (int y = 0; y < h; ++y) {
    // One is added so that a region rooted at pixel 0 gets label 1 and doesn't look like
    // background.
    MapRows(
        out[0], w, [](int root) { return static_cast<float>(root + 1); }, parents + y * w);
    out.Store(y);
    for (int z = 1; z < pass.z.end; ++z) bound.u[0].Store(y, z, 4 * w, zeros);
  }
}

// A region may wind through all rows, so they aren't dealt.
constexpr Program kProgram = {
    .group = kEffectGroup, .run = LabelRegions, .frame = {'u', 0}, .deal = Program::kWhole};

}  // namespace

constinit const ShaderTable connectcomponentslabeling_shader_map_rgba = {{{"forword", kProgram}}};

ZEMErrorCode_ DeviceParamConnectComponentsLabeling::Label(const LayerPass& pass) {
  // The buffer holds one integer per pixel; widening before the multiplication keeps large sizes
  // from overflowing.
  labels.Fit(pass.device(), int64_t{pass.in.w()} * pass.in.h(), kInt32Elements, "ZEM");
  return pass.Run({pass.in.GetSRV()}, {{0, pass.out.GetUAV()}, {1, labels.view()}});
}

}  // namespace zem
