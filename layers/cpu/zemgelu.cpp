/*
 * Applies the tanh approximation of GELU to each value, 0.7978846 being the square root of 2/pi.
 */
#include "zem/layers/cpu/zemgelu.h"

#include <cmath>

#include "layers/cpu/map_row.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMReLU";

}  // namespace

LogPlace ZEMGeLU::log_place() const { return kTag; }

void ZEMGeLU::Row(const float* in, float* out, int width, int) const {
  MapRow(in, out, width, [](float x) {
    // The cube is formed in double and rounded to float once.
    const float cube = static_cast<float>(double(x) * x * x);
    return (1 + std::tanh(0.7978846f * (x + 0.044715f * cube))) * (0.5f * x);
  });
}

}  // namespace zem
