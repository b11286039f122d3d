#include "zem/layers/cpu/zemtanh.h"

#include <cmath>

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMTanh";

}  // namespace

ZEMErrorCode_ ZEMTanh::ReadParams(ParamReader& reader) {
  // A text line has three numbers that say nothing here.
  if (reader.is_text()) return reader.ExpectTokens(3).code();
  return reader.OptionalFlag("approximate", approximate_).code();
}

LogPlace ZEMTanh::log_place() const { return kTag; }

void ZEMTanh::Row(const float* in, float* out, int width, int) const {
  MapRow(in, out, width, [](float x) { return std::tanh(x); });
}

}  // namespace zem
