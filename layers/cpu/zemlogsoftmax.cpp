/*
 * Takes the natural logarithm of the result of ZEMSoftmax.
 */
#include "zem/layers/cpu/zemlogsoftmax.h"

#include <cmath>

#include "layers/cpu/map_row.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLogSoftmax";

}  // namespace

LogPlace ZEMLogSoftmax::log_place() const { return kTag; }

void ZEMLogSoftmax::Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
  // Softmax has to fill the whole output first, as the loop then overwrites it in place. A value
  // that was rounded to 0 becomes minus infinity.
  ZEMSoftmax::Compute(in, out);
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch) {
      for (int y = 0; y < out.h; ++y) {
        float* row = out.row(b, ch, y);
        MapRow(row, row, out.w, [](float x) { return std::log(x); });
      }
    }
  }
}

}  // namespace zem
