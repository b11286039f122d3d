/*
 * Writes the hard sigmoid of each value of the texture in u0 to the same place in u1.
 */
#include "d3d/layers/zemhsigmoid_d3d.h"

#include "d3d/texels.h"
#include "layers/cpu/activations.h"

namespace zem {
namespace {

void Run(ProgramPass& pass) {
  MapTexels(
      pass, pass.bound.u[1], [](float x) { return HardSigmoid(x); },
      TexelsOf(pass, pass.bound.u[0]));
}

constexpr Program kProgram = {.run = Twice<Run>, .frame = {'u', 1}};

}  // namespace

constinit const ShaderTable hsigmoid_rgba_shader_map = {{{"forword", kProgram}}};

}  // namespace zem
