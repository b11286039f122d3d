/*
 * Applies plain, leaky or bounded rectification to the values at u0 and writes them to slot kOut:
 * 1 for a separate output, 0 to replace the input.
 */
#include "d3d/layers/zemrelu_d3d.h"

#include "d3d/texels.h"

namespace zem {
namespace {

template <bool kBounded, int kOut>
void Rectify(ProgramPass& pass) {
  const auto map = [&](auto formula) {
    MapTexels(pass, pass.bound.u[kOut], formula, TexelsOf(pass, pass.bound.u[0]));
  };
  const float slope = pass.bound.Constants<float>(0);
  if (kBounded) {
    // Here slope is the upper bound, not a factor: with 6, the values -1, 4 and 8 become 0, 4 and
    // 6.
    map([=](float x) { return std::min(std::max(x, 0.0f), slope); });
  } else if (slope == 0) {
    // Not a product: halves overflow early, and 0 times infinity is no number.
    map([](float x) { return std::max(x, 0.0f); });
  } else {
    map([=](float x) { return x < 0 ? x * slope : x; });
  }
}

template <bool kBounded, int kOut>
constexpr Program kProgram = {.run = Twice<Rectify<kBounded, kOut>>, .frame = {'u', kOut}};

}  // namespace

constinit const ShaderTable relu_rgba_shader_map = {{
    {"forword", kProgram<false, 1>},
    {"forword_inplace", kProgram<false, 0>},
    {"relux_rgba", kProgram<true, 1>},
    {"relux_rgba_inplace", kProgram<true, 0>},
}};

}  // namespace zem
