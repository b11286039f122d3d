/*
 * Multiplies each value by its own HardSigmoid, the same function that ZEMHSigmoid applies alone.
 */
#include "zem/layers/cpu/zemhswish.h"

#include "layers/cpu/activations.h"
#include "layers/cpu/map_row.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMHSwish";

}  // namespace

LogPlace ZEMHSwish::log_place() const { return kTag; }

void ZEMHSwish::Row(const float* in, float* out, int width, int) const {
  MapRow(in, out, width, [](float x) { return x * HardSigmoid(x); });
}

}  // namespace zem
