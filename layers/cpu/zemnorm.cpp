#include "zem/layers/cpu/zemnorm.h"

#include <cmath>

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

// In double: a float that holds the sum of a large picture has no room for another pixel, and the
// mean of equal values must be that very value. Eight sums don't wait for each other.
template <typename Term>
double SumRow(const float* row, int width, Term term) {
  constexpr int kSums = 8;
  double total = 0;
  int x = 0;
  if (width >= kSums) {
    double sums[kSums] = {};
    for (; x + kSums <= width; x += kSums) {
#pragma GCC unroll kSums
      for (int i = 0; i < kSums; ++i) sums[i] += term(row[x + i]);
    }
    total =
        ((sums[0] + sums[4]) + (sums[2] + sums[6])) + ((sums[1] + sums[5]) + (sums[3] + sums[7]));
  }
  for (; x < width; ++x) total += term(row[x]);
  return total;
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
  const double count = static_cast<double>(rows_per_set * out.w);
  int channel = 0;  // of the next row to be scaled
  int y = 0;
  // Set by set, while it is in the cache. The rows of all planes follow each other.
  for (int64_t first = 0; first < rows; first += rows_per_set) {
    const auto from = [&](int64_t index) { return in.data + (first + index) * in.row_stride; };
    const auto to = [&](int64_t index) { return out.data + (first + index) * out.row_stride; };
    double sum = 0;
    for (int64_t i = 0; i < rows_per_set; ++i) {
      sum += SumRow(from(i), in.w, [](double x) { return x; });
    }
    const float mean = static_cast<float>(sum / count);

    double squares = 0;
    for (int64_t i = 0; i < rows_per_set; ++i) {
      MapRow(from(i), to(i), out.w, [=](float x) { return x - mean; });
      squares += SumRow(to(i), out.w, [](double x) { return x * x; });
    }
    const float deviation = std::sqrt(static_cast<float>(squares / count) + eps_);
    const float scale = deviation == 0 ? 0 : 1.0f / deviation;  // a flat set is all 0 by now

    for (int64_t i = 0; i < rows_per_set; ++i) {
      ScaleRow(to(i), out.w, scale, channel, i);
      if (++y < out.h) continue;
      y = 0;
      if (++channel == out.c) channel = 0;
    }
  }
}

}  // namespace zem
