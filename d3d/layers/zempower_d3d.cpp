/*
 * Computes (scale * x + shift) to the given power for each value, choosing the formula once per
 * pass so that 1, 2, -1 and 0.5 get by without std::pow.
 */
#include "d3d/layers/zempower_d3d.h"

#include <cmath>

#include "d3d/texels.h"

namespace zem {
namespace {

void Run(ProgramPass& pass) {
  const auto words = pass.bound.Constants<PowerWords>(0);
  const auto raise = [&](auto formula) {
    MapTexels(
        pass, pass.bound.u[1], [=](float x) { return formula(words.scale * x + words.shift); },
        TexelsOf(pass, pass.bound.t[0]));
  };
  const float power = words.power;
  if (power == 1) {
    raise([](float base) { return base; });
  } else if (power == 2) {
    raise([](float base) { return base * base; });
  } else if (power == -1) {
    raise([](float base) { return 1 / base; });
  } else if (power == 0.5f) {
    raise([](float base) { return base < 0 ? base : std::sqrt(std::abs(base)); });
  } else {
    // Negative bases go to std::pow only for whole exponents: -8 to the power of 3 gives -512,
    // while for 1.5 the base -8 is returned.
    const bool whole = power == std::trunc(power);
    raise([=](float base) { return base < 0 && !whole ? base : std::pow(base, power); });
  }
}

constexpr Program kProgram = {.run = Twice<Run>, .frame = {'u', 1}};

}  // namespace

constinit const ShaderTable kPowerShaderMapRGBA = {{{"forword", kProgram}}};

}  // namespace zem
