/*
 * Computes factor * x + addend with a separate pair of loaded numbers for each element. Both
 * tables hold total_ entries in batch, channel, row and column order.
 */
#include "zem/layers/cpu/zemfma.h"

#include <algorithm>

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMFma";

}  // namespace

ZEMErrorCode_ ZEMFma::ReadParams(ParamReader& reader) {
  return reader.Int("total", total_, 0).code();
}

ZEMErrorCode_ ZEMFma::LoadBin(std::istream& weights) {
  // The stream holds all factors, then all addends.
  const ZEMErrorCode_ code = ReadWeights(weights, total_, 0, factors_, kTag);
  return code != ZEM_OK ? code : ReadWeights(weights, total_, 0, addends_, kTag);
}

LogPlace ZEMFma::log_place() const { return kTag; }

ZEMErrorCode_ ZEMFma::CheckInput(const ZEMBlobDimension_& dim) const {
  // The tables may be larger than the blob, not smaller, as Compute uses one entry of each per
  // element.
  const size_t count = size_t(dim.n) * dim.c * dim.h * dim.w;
  return count <= std::min(factors_.size(), addends_.size()) ? ZEM_OK : ZEM_FAILED;
}

void ZEMFma::Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
  size_t first = 0;
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch) {
      // The tables have no padding, so first grows by the width, whatever the row stride. With 2
      // rows of 5, row 1 of channel 1 starts at 15.
      for (int y = 0; y < out.h; ++y, first += out.w) {
        MapRows(
            out.row(b, ch, y), out.w, [](float x, float a, float b) { return a * x + b; },
            in.row(b, ch, y), factors_.data() + first, addends_.data() + first);
      }
    }
  }
}

}  // namespace zem
