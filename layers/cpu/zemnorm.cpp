#include "zem/layers/cpu/zemnorm.h"

#include <cmath>

#include "layers/cpu/map_row.h"
#include "layers/cpu/windows.h"
#include "net/param_reader.h"

namespace zem {
namespace {

// Calls work(set, index in the set, batch, channel, row) for all rows in their order.
template <typename Work>
void ForEachRow(const ZEMBuffFp32Proxy& view, int64_t rows_per_set, Work work) {
  int64_t set = 0;
  int64_t index = 0;
  for (int b = 0; b < view.n; ++b) {
    for (int ch = 0; ch < view.c; ++ch) {
      for (int y = 0; y < view.h; ++y) {
        work(set, index, b, ch, y);
        if (++index < rows_per_set) continue;
        index = 0;
        ++set;
      }
    }
  }
}

}  // namespace

ZEMErrorCode_ ZEMNormLayer::ReadParams(ParamReader& reader) {
  if (reader.is_text()) return ZEM_OK;
  eps_ = 1e-5f;
  return reader.OptionalFloat("eps", eps_).code();
}

void ZEMNormLayer::Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
  const int64_t rows = int64_t{out.n} * out.c * out.h;
  if (rows == 0 || out.w == 0) return;
  const int64_t rows_per_set = RowsPerSet({out.n, out.c, out.h, out.w});
  const int sets = static_cast<int>(rows / rows_per_set);
  const Window set = {.h = static_cast<int>(rows_per_set), .w = out.w, .row = out.row_stride};
  const WindowGrid grid = {.w = sets, .src_column = rows_per_set * out.row_stride};
  mean_.resize(sets);
  scale_.resize(sets);

  AverageWindows(set, grid, in.data, mean_.data());
  ForEachRow(out, rows_per_set, [&](int64_t set, int64_t, int b, int ch, int y) {
    const float mean = mean_[set];
    MapRow(in.row(b, ch, y), out.row(b, ch, y), out.w, [=](float x) { return x - mean; });
  });
  SumSquares(set, grid, out.data, scale_.data());
  const float count = static_cast<float>(rows_per_set * out.w);
  for (float& scale : scale_) {
    const float deviation = std::sqrt(scale / count + eps_);
    scale = deviation == 0 ? 0 : 1.0f / deviation;  // a flat set is all 0 by now
  }
  ForEachRow(out, rows_per_set, [&](int64_t set, int64_t index, int b, int ch, int y) {
    ScaleRow(out.row(b, ch, y), out.w, scale_[set], ch, index);
  });
}

}  // namespace zem
