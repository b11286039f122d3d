/*
 * Passes each value of a row through the shared HardSigmoid function, with no parameters read
 * here.
 */
#include "zem/layers/cpu/zemhsigmoid.h"

#include "layers/cpu/activations.h"
#include "layers/cpu/map_row.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMHSigmoid";

}  // namespace

LogPlace ZEMHSigmoid::log_place() const { return kTag; }

void ZEMHSigmoid::Row(const float* in, float* out, int width, int) const {
  MapRow(in, out, width, HardSigmoid);
}

}  // namespace zem
