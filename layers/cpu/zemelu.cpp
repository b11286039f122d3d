/*
 * Applies the exponential linear unit a row at a time: values from 0 up pass unchanged, negative
 * ones become alpha * (e^x - 1), which levels off at -alpha.
 */
#include "zem/layers/cpu/zemelu.h"

#include <algorithm>
#include <cmath>

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMELU";

}  // namespace

ZEMErrorCode_ ZEMELU::ReadParams(ParamReader& reader) {
  return reader.Float("alpha", alpha_).code();
}

LogPlace ZEMELU::log_place() const { return kTag; }

void ZEMELU::Row(const float* in, float* out, int width, int) const {
  const float alpha = alpha_;
  // With alpha 0 the curve is max(x, 0), which spares the exponential.
  if (alpha == 0) {
    MapRow(in, out, width, [](float x) { return std::max(x, 0.0f); });
  } else {
    MapRow(in, out, width, [=](float x) { return x >= 0 ? x : alpha * (std::exp(x) - 1); });
  }
}

}  // namespace zem
