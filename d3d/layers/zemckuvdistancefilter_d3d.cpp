/*
 * Computes chroma distances and filters them in one pass. FilterRows calls the lambda for the
 * distance rows it needs, so no full distance map is written between the steps.
 */
#include "d3d/layers/zemckuvdistancefilter_d3d.h"

#include "d3d/layers/filter_program.h"

namespace zem {
namespace {

void FilterDistances(ProgramPass& pass) {
  const auto key = pass.bound.Constants<ChromaKey>(1);
  const ChannelRows in(pass, pass.bound.t[0], 3);
  FilterRows(pass, [&](int y, float* row) {
    UvDistanceRow<Pixels::kFloats>(key, in.Load(y).rgb(), row, pass.x.size());
  });
}

}  // namespace

constinit const ShaderTable ckuvdistancefilter_rgba_shader_info = {
    {{"forword", kEffect<FilterDistances>}}};

}  // namespace zem
