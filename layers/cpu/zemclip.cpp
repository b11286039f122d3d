/*
 * Limits values to the range from min_ to max_, one row at a time.
 */
#include "zem/layers/cpu/zemclip.h"

#include <algorithm>

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMClip";

}  // namespace

ZEMErrorCode_ ZEMClip::ReadParams(ParamReader& reader) {
  if (!reader.is_text()) return reader.Float("min", min_).Float("max", max_).code();
  // Text descriptions hold whole numbers here: 5.9 means 5.
  int min = 0;
  int max = 0;
  reader.ExpectTokens(2, kTag).Int("min", min).Int("max", max);
  min_ = static_cast<float>(min);
  max_ = static_cast<float>(max);
  return reader.code();
}

LogPlace ZEMClip::log_place() const { return kTag; }

void ZEMClip::Row(const float* in, float* out, int width, int) const {
  // The upper limit is applied last and wins if the two are swapped: min 5 and max 2 give 2 for
  // any number. NaN passes through unchanged.
  MapRow(in, out, width,
         [min = min_, max = max_](float x) { return std::min(std::max(x, min), max); });
}

}  // namespace zem
