/*
 * Copies count channels, from channel start on, out of the texture in u0 to channel 0 onwards of
 * u1.
 */
#include "d3d/layers/zemfetch_d3d.h"

namespace zem {
namespace {

void Fetch(ProgramPass& pass) {
  const auto [start, count] = pass.bound.Constants<FetchWords>(0);
  MoveTexelChannels(pass.y, pass.bound.u[0], start, pass.bound.u[1], 0, count);
}

constexpr Program kFetch = {.run = Fetch, .frame = {'u', 1}};

}  // namespace

constinit const ShaderTable kFetchShaderMapRGBA = {{{"forword", kFetch}}};

}  // namespace zem
