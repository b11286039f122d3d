/*
 * Raises scale * x + shift to a power, value by value. Row picks its loop once per row: powers 1,
 * 2 and -1 need no std::pow, and other powers go through it.
 */
#include "zem/layers/cpu/zempower.h"

#include <cmath>

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPower";

constexpr float kNearZero = 3e-5f;
constexpr float kLargest = 32767;  // what their reciprocals become

}  // namespace

ZEMErrorCode_ ZEMPower::ReadParams(ParamReader& reader) {
  return reader.ExpectTokens(3)
      .Float("power", power_)
      .Float("scale", scale_)
      .Float("shift", shift_)
      .code();
}

LogPlace ZEMPower::log_place() const { return kTag; }

void ZEMPower::Row(const float* in, float* out, int width, int) const {
  const auto base = [scale = scale_, shift = shift_](float x) { return scale * x + shift; };
  if (power_ == 1) {
    MapRow(in, out, width, base);
  } else if (power_ == 2) {
    MapRow(in, out, width, [=](float x) { return base(x) * base(x); });
  } else if (power_ == -1) {
    // In place they come as they are: nets count on both ways.
    const float near_zero = in == out ? 0 : kNearZero;
    // In place near_zero is 0, so the clamp doesn't apply and b = 0 yields infinity. Between two
    // buffers, b = 1e-5 becomes 32767, while in place it becomes 100000.
    MapRow(in, out, width, [=](float x) {
      const float b = base(x);
      if (std::abs(b) < near_zero) return b >= 0 ? kLargest : -kLargest;
      return 1 / b;
    });
  } else {
    MapRow(in, out, width, [=, power = power_](float x) { return std::pow(base(x), power); });
  }
}

}  // namespace zem
