/*
 * Keeps values from 0 up and multiplies the rest by a loaded slope. LoadBin must have filled the
 * slopes before CheckInput accepts an input.
 */
#include "zem/layers/cpu/zemprelu.h"

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPReLU";

}  // namespace

ZEMErrorCode_ ZEMPReLU::ReadParams(ParamReader& reader) {
  return reader.Int("num_slope", num_slope_, 0).code();
}

ZEMErrorCode_ ZEMPReLU::LoadBin(std::istream& weights) {
  return ReadWeights(weights, num_slope_, 0, slope_data_, kTag);
}

LogPlace ZEMPReLU::log_place() const { return kTag; }

ZEMErrorCode_ ZEMPReLU::CheckInput(const ZEMBlobDimension_& dim) const {
  return slope_data_ && (num_slope_ == 1 || num_slope_ >= dim.c) ? ZEM_OK : ZEM_FAILED;
}

void ZEMPReLU::Row(const float* in, float* out, int width, int channel) const {
  // A single slope serves the whole blob. Otherwise the channel is the index, which CheckInput
  // keeps in range by asking for at least dim.c slopes.
  const float slope = slope_data_.get()[num_slope_ > 1 ? channel : 0];
  MapRow(in, out, width, [=](float x) { return x >= 0 ? x : x * slope; });
}

}  // namespace zem
