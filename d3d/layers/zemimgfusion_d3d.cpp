/*
 * Mixes two images, front and back, by the first channel of a mask texture.
 */
#include "d3d/layers/zemimgfusion_d3d.h"

#include "d3d/layers/effect_programs.h"

namespace zem {
namespace {

void Blend(ProgramPass& pass) {
  const Bindings& bound = pass.bound;
  const auto blend = [](float* out, int count, const float* front, const float* back,
                        const float* alpha) {
    const auto texel = [](const float* lanes) { return *reinterpret_cast<const Texel*>(lanes); };
    for (int i = 0; i < count; i += 4) {
      // The mask runs from 0 to 255: 51 gives 0.2, so a fifth of the front and four fifths of the
      // back; 255 gives the front alone.
      const float part = alpha[i] / 255;
      *reinterpret_cast<Texel*>(out + i) = (1 - part) * texel(back + i) + texel(front + i) * part;
    }
  };
  MapTexelRows(pass, bound.u[0], blend, TexelsOf(pass, bound.t[0]), TexelsOf(pass, bound.t[1]),
               TexelsOf(pass, bound.t[2]));
}

}  // namespace

constinit const ShaderTable imgfusion_shader_map = {{{"forword", kEffect<Blend>}}};

}  // namespace zem
