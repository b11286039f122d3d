#include "zem/layers/cpu/zemnorm.h"

#include <algorithm>
#include <cmath>

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr int64_t kCachedValues = 2048;
constexpr int64_t kMostSets = 16;

// In double: a float that holds the sum of a large picture has no room for another pixel, and the
// mean of equal values must be that very value. Eight sums don't wait for each other.
template <typename Term>
ZEM_ALWAYS_INLINE double SumRow(const float* row, int width, Term term) {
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
  // Loops over short rows of unknown length cost more than their arithmetic.
  constexpr decltype(&ZEMNormLayer::Normalise<0>) kByWidth[] = {
      &ZEMNormLayer::Normalise<0>, &ZEMNormLayer::Normalise<1>, &ZEMNormLayer::Normalise<2>,
      &ZEMNormLayer::Normalise<3>, &ZEMNormLayer::Normalise<4>, &ZEMNormLayer::Normalise<5>,
      &ZEMNormLayer::Normalise<6>, &ZEMNormLayer::Normalise<7>};
  (this->*kByWidth[out.w < 8 ? out.w : 0])(in, out);
}

template <int kWidth>
void ZEMNormLayer::Normalise(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const {
  const int width = kWidth ? kWidth : out.w;
  const Learned weights = learned();
  const int64_t rows = int64_t{out.n} * out.c * out.h;
  if (rows == 0 || width == 0) return;
  const int64_t rows_per_set = RowsPerSet({out.n, out.c, out.h, out.w});
  const double count = static_cast<double>(rows_per_set * width);
  // The rows of all planes follow each other.
  const auto from = [&](int64_t row) { return in.data + row * in.row_stride; };
  const auto to = [&](int64_t row) { return out.data + row * out.row_stride; };
  // As many sets at a time as stay in the cache: one small set alone waits for its own divisions.
  const int64_t at_once = std::clamp<int64_t>(kCachedValues / (rows_per_set * width), 1, kMostSets);
  int channel = 0;  // of the next row to be scaled
  int y = 0;
  for (int64_t first = 0; first < rows; first += at_once * rows_per_set) {
    const int64_t sets = std::min(at_once, (rows - first) / rows_per_set);
    const auto for_each_row = [&](auto work) {
      int64_t row = first;
      for (int64_t set = 0; set < sets; ++set) {
        for (int64_t index = 0; index < rows_per_set; ++index) work(set, index, row++);
      }
    };
    double sums[kMostSets] = {};
    double squares[kMostSets] = {};
    float means[kMostSets];
    float scales[kMostSets];

    for_each_row([&](int64_t set, int64_t, int64_t row) {
      sums[set] += SumRow(from(row), width, [](double x) { return x; });
    });
    for (int64_t set = 0; set < sets; ++set) means[set] = static_cast<float>(sums[set] / count);
    for_each_row([&](int64_t set, int64_t, int64_t row) {
      MapRow(from(row), to(row), width, [mean = means[set]](float x) { return x - mean; });
      squares[set] += SumRow(to(row), width, [](double x) { return x * x; });
    });
    for (int64_t set = 0; set < sets; ++set) {
      const float deviation = std::sqrt(static_cast<float>(squares[set] / count) + eps_);
      scales[set] = deviation == 0 ? 0 : 1.0f / deviation;  // a flat set is all 0 by now
    }
    for_each_row([&](int64_t set, int64_t index, int64_t row) {
      const auto scaled = [scale = scales[set]](float x, float factor, float addend) {
        return x * scale * factor + addend;
      };
      if (weights.by_position) {
        const int64_t at = index * width;
        return MapRows(to(row), width, scaled, to(row), weights.factors + at, weights.addends + at);
      }
      const float factor = weights.factors ? weights.factors[channel] : 1.0f;
      const float addend = weights.addends ? weights.addends[channel] : 0.0f;
      MapRow(to(row), to(row), width, [=](float x) { return scaled(x, factor, addend); });
      if (++y < out.h) return;
      y = 0;
      if (++channel == out.c) channel = 0;
    });
  }
}

}  // namespace zem
