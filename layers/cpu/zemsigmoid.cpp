/*
 * Puts each row through Sigmoid by way of MapRow, the same for all channels and without
 * parameters.
 */
#include "zem/layers/cpu/zemsigmoid.h"

#include "layers/cpu/activations.h"
#include "layers/cpu/map_row.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMSigmoid";

}  // namespace

LogPlace ZEMSigmoid::log_place() const { return kTag; }

void ZEMSigmoid::Row(const float* in, float* out, int width, int) const {
  MapRow(in, out, width, Sigmoid);
}

}  // namespace zem
