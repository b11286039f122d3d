/*
 * Reorders the channels of a texture by groups: MapPixels turns pieces of the rows into planes,
 * ShuffleChannels moves them, and the result goes back into texels. The group count comes from
 * constant buffer 0.
 */
#include "d3d/layers/zemshuffle_d3d.h"

#include "d3d/pieces.h"
#include "layers/cpu/moves.h"

namespace zem {
namespace {

void Shuffle(ProgramPass& pass) {
  const int group = pass.bound.Constants<GroupWords>(0).group;
  MapPixels(pass, pass.bound.t[0], pass.bound.u[0],
            [=](const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
              ShuffleChannels(PlanesOf(in), PlanesOf(out), group);
            });
}

constexpr Program kShuffle = {.run = Shuffle, .frame = {'t', 0}};

}  // namespace

constinit const ShaderTable kShuffleShaderMap = {{{"forword", kShuffle}}};

}  // namespace zem
