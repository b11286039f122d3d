/*
 * Clips negative values to 0, scales them by a slope, or bounds values on both sides, depending on
 * the layer type and slope_. CheckInput refuses types other than the two that Row can tell apart.
 */
#include "zem/layers/cpu/zemrelu.h"

#include <algorithm>

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMReLU";
constexpr char kBounded[] = "ReLUX";

}  // namespace

ZEMErrorCode_ ZEMReLU::ReadParams(ParamReader& reader) {
  return reader.Float("slope", slope_).code();
}

bool ZEMReLU::is_bounded() const { return layer_type_ == kBounded; }

LogPlace ZEMReLU::log_place() const { return kTag; }

ZEMErrorCode_ ZEMReLU::CheckInput(const ZEMBlobDimension_&) const {
  return layer_type_ == "ReLU" || is_bounded() ? ZEM_OK : ZEM_NOT_SUPPORTED;
}

void ZEMReLU::Row(const float* in, float* out, int width, int) const {
  const float slope = slope_;
  if (is_bounded()) {
    // Here slope is the upper bound: with 6, the values -1, 3 and 8 become 0, 3 and 6.
    MapRow(in, out, width, [=](float x) { return std::min(std::max(x, 0.0f), slope); });
  } else if (slope == 0) {
    // Multiplying by a slope of 0 would turn minus infinity into NaN, where this gives 0.
    MapRow(in, out, width, [](float x) { return std::max(x, 0.0f); });
  } else {
    MapRow(in, out, width, [=](float x) { return x >= 0 ? x : x * slope; });
  }
}

}  // namespace zem
