/*
 * Computes means along an axis, and weighted means with deviations for each plane. SumPlane is the
 * core for planes and rows: it takes a term as a callback and supplies that term with a loader, so
 * whole vectors and masked tails share one formula. MeansOfColumns is the counterpart that keeps
 * columns apart and adds row to row, or channel to channel. Both cut long sums into runs of kRun.
 * The two tables at the end hold the same functions.
 */
#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/means.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/vector8.h"

namespace zem {
namespace {

using I = Vector8<false>;
using View = MeanKernels::View;

// Vectors after which a sum begins anew: a long one would lose its small addends.
constexpr int kRun = 256;

// Folds eight lanes to four, then two, then one.
ZEM_ALWAYS_INLINE float SumLanes(__m256 v) {
  __m128 sums = _mm256_castps256_ps128(v) + _mm256_extractf128_ps(v, 1);
  sums += _mm_movehl_ps(sums, sums);
  return sums[0] + sums[1];
}

// The sum of term(y, load) over a plane, where load(row) gives the term's columns of any row.
template <class Term>
ZEM_ALWAYS_INLINE float SumPlane(int height, int64_t width, Term term) {
  // Finished runs gather in double, so adding another one to a large total loses little of it.
  double total = 0;
  __m256 a = {}, b = {}, c = {}, d = {};
  int run = 0;
  for (int y = 0; y < height; ++y) {
    const auto at = [&](int64_t x) {
      return term(y, [&](const float* row) { return I::Load(row + x); });
    };
    for (int64_t x = 0; x < width;) {
      // At most 2048 columns (8 * 256) go by before the check below, so a dense plane passed as
      // one long row is cut into runs too.
      const int64_t end = width - x < 8 * kRun ? width : x + 8 * kRun;
      // Counts vectors, a partial one as whole: 20 columns add 3. Narrow rows keep adding to the
      // same run until it reaches kRun.
      run += (end - x + 7) / 8;
      // Four independent sums let additions overlap instead of each waiting for the one before.
      for (; x + 32 <= end; x += 32) a += at(x), b += at(x + 8), c += at(x + 16), d += at(x + 24);
      if (x + 16 <= end) a += at(x), b += at(x + 8), x += 16;
      if (x + 8 <= end) c += at(x), x += 8;
      if (x < end) {
        const __m256i within = I::Within(0, end - x);
        const auto load = [&](const float* row) { return _mm256_maskload_ps(row + x, within); };
        // The masked load gives 0 in the spare lanes, but the term need not be 0 there: the
        // squared distance of 0 from the mean is not. Hence the result is masked as well.
        d += _mm256_and_ps(term(y, load), _mm256_castsi256_ps(within));
        x = end;
      }
      if (run < kRun) continue;
      total += SumLanes((a + b) + (c + d));
      a = b = c = d = I::Set(0);
      run = 0;
    }
  }
  // The last run is usually shorter than kRun and has not reached the total yet.
  return static_cast<float>(total + SumLanes((a + b) + (c + d)));
}

ZEM_ALWAYS_INLINE float MeanOfRows(const float* first, int height, int64_t width, int64_t stride) {
  const auto value = [&](int y, auto load) { return load(first + y * stride); };
  return SumPlane(height, width, value) / static_cast<float>(height * width);
}

// A plane without padding goes as one long row: 3 rows of 8 become one of 24, which has no tail in
// each row.
void OverPlanes(View in, View out) {
  const bool dense = in.w == in.row_stride;
  for (int b = 0; b < in.n; ++b) {
    for (int ch = 0; ch < in.c; ++ch) {
      *out.plane(b, ch) = MeanOfRows(in.plane(b, ch), dense ? 1 : in.h,
                                     dense ? int64_t{in.h} * in.w : in.w, in.row_stride);
    }
  }
}

// Counts rows straight through all planes, which therefore have to follow each other without a
// gap. Each mean goes to the first column of its output row.
void OverWidth(View in, View out) {
  for (int64_t y = 0; y < int64_t{in.n} * in.c * in.h; ++y) {
    out.data[y * out.row_stride] = MeanOfRows(in.data + y * in.row_stride, 1, in.w, 0);
  }
}

// The means of a strip of columns. Narrow strips use little of the memory that they fetch, so the
// widest that fits comes first.
template <int kVectors>
ZEM_ALWAYS_INLINE void MeansOfColumns(const float* in, int64_t width, int64_t stride, int count,
                                      float* out) {
  // For a width of 200, strips of 16 vectors take 128 columns, 8 vectors take 64, and a single one
  // the last 8. The width has to be a multiple of 8, since nothing follows the strip of one
  // vector.
  int64_t x = 0;
  for (; x + 8 * kVectors <= width; x += 8 * kVectors) {
    __m256 total[kVectors] = {};
    // Each run of up to kRun rows gets its own sum, which joins the total afterwards, so small
    // addends meet a small sum.
    for (int64_t begin = 0; begin < count; begin += kRun) {
      __m256 sum[kVectors] = {};
      for (int64_t y = begin; y < begin + kRun && y < count; ++y) {
#pragma GCC unroll 16
        for (int i = 0; i < kVectors; ++i) sum[i] += I::Load(in + y * stride + x + 8 * i);
      }
#pragma GCC unroll 16
      for (int i = 0; i < kVectors; ++i) total[i] += sum[i];
    }
    for (int i = 0; i < kVectors; ++i)
      I::Store(out + x + 8 * i, total[i] / static_cast<float>(count));
  }
  if constexpr (kVectors > 1)
    MeansOfColumns<kVectors / 2>(in + x, width - x, stride, count, out + x);
}

// The channels act as rows here: a plane with its padding is one row, and the plane stride leads
// to the next. Means land at the same offsets as their inputs, so the output needs the same row
// stride.
void OverChannels(View in, View out) {
  for (int b = 0; b < in.n; ++b) {
    MeansOfColumns<16>(in.plane(b, 0), in.h * in.row_stride, in.plane_stride, in.c,
                       out.plane(b, 0));
  }
}

// Padding columns are averaged along with the others, which keeps the width a multiple of 8 where
// rows are padded to whole vectors. The output row needs room for all of them.
void OverHeight(View in, View out) {
  for (int b = 0; b < in.n; ++b) {
    for (int ch = 0; ch < in.c; ++ch) {
      MeansOfColumns<16>(in.plane(b, ch), in.row_stride, in.row_stride, in.h, out.plane(b, ch));
    }
  }
}

// weights_of(b, ch) gives a plane's weights as a term of SumPlane. Dense planes go as one long row.
template <class WeightsOf>
ZEM_ALWAYS_INLINE void Weigh(View values, WeightsOf weights_of, View means, View deviations,
                             float least_deviation) {
  // The choice between one long row and separate rows follows the values alone, so the weights
  // have to be laid out in the same way.
  const int64_t stride = values.row_stride;
  const int height = values.w == stride ? 1 : values.h;
  const int64_t width = values.w == stride ? values.h * stride : values.w;
  for (int b = 0; b < values.n; ++b) {
    for (int ch = 0; ch < values.c; ++ch) {
      const float* plane = values.plane(b, ch);
      const auto weight = weights_of(b, ch);
      // Nothing is divided by the sum of the weights, so this is a mean only if those of a plane
      // add up to 1.
      const float mean = SumPlane(height, width, [&](int y, auto load) {
        return weight(y, load) * load(plane + y * stride);
      });
      // A second pass, because the distances need the finished mean. A NaN fails the comparison
      // with the least deviation below and is therefore kept.
      const float deviation = __builtin_sqrtf(SumPlane(height, width, [&](int y, auto load) {
        const __m256 distance = load(plane + y * stride) - mean;
        return weight(y, load) * (distance * distance);
      }));
      *means.plane(b, ch) = mean;
      *deviations.plane(b, ch) = deviation < least_deviation ? least_deviation : deviation;
    }
  }
}

void Statistics(View values, View weights, View means, View deviations, float least_deviation) {
  const auto weights_of = [&](int b, int ch) {
    // The weights step by their own row stride; `y` stays 0 when the plane goes as one long row.
    return [plane = weights.plane(b, ch), stride = weights.row_stride](int y, auto load) {
      return load(plane + y * stride);
    };
  };
  Weigh(values, weights_of, means, deviations, least_deviation);
}

void ConstStatistics(View values, float weight, View means, View deviations,
                     float least_deviation) {
  // The weight ignores both position and loader. For a plane of 10 x 10, 0.01 gives the plain mean
  // and deviation.
  const auto weights_of = [=](int, int) { return [=](int, auto) { return I::Set(weight); }; };
  Weigh(values, weights_of, means, deviations, least_deviation);
}

}  // namespace

constinit const MeanKernels MeanKernels::kAvx = {OverPlanes, OverChannels, OverHeight,
                                                 OverWidth,  Statistics,   ConstStatistics};
// These wait for memory: fusing gains nothing.
constinit const MeanKernels MeanKernels::kFma = {OverPlanes, OverChannels, OverHeight,
                                                 OverWidth,  Statistics,   ConstStatistics};

}  // namespace zem
