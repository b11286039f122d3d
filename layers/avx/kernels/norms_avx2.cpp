#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/norms.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/vector8.h"

namespace zem {
namespace {

// As many sets at a time as stay in the cache: one small set alone waits for its own divisions.
constexpr int64_t kCachedValues = 2048;
constexpr int kMostSets = 16;

// Of a set's distances from its first value, which gives both in one pass. In double they lose
// nothing to that, since no value lies further from the mean than sqrt(count) deviations; and the
// mean of equal values is that very value.
struct Moments {
  double sums[kMostSets];
  double squares[kMostSets];
  double origins[kMostSets];
};

template <bool kFused>
class Norms {
 public:
  static void Normalise(const NormSets& sets, int64_t first, int64_t end) {
    const Norms norms(sets);
    const int64_t fitting = kCachedValues / (sets.rows_per_set * sets.width);
    const int at_once = fitting < 1 ? 1 : fitting < kMostSets ? fitting : kMostSets;
    const double share = 1 / static_cast<double>(sets.rows_per_set * sets.width);
    for (; first < end; first += at_once) {
      const int count = end - first < at_once ? end - first : at_once;
      Moments moments;
      for (int i = 0; i < count; ++i) norms.Measure(first + i, moments, i);
      float means[kMostSets], scales[kMostSets];
      for (int i = 0; i < count; ++i) {
        const double shift = moments.sums[i] * share;
        means[i] = static_cast<float>(moments.origins[i] + shift);
        // The variance around the mean as it was rounded, which is what gets subtracted.
        const double rounded = means[i] - moments.origins[i];
        const double variance = moments.squares[i] * share - rounded * (2 * shift - rounded);
        const float deviation = __builtin_sqrtf(static_cast<float>(variance) + sets.eps);
        scales[i] = deviation == 0 ? 0 : 1 / deviation;
      }
      for (int i = 0; i < count; ++i) norms.Scale(first + i, means[i], scales[i]);
    }
  }

 private:
  using I = Vector8<kFused>;

  // Four lanes of both sums.
  struct Sums {
    __m256d sum = {}, squares = {};

    ZEM_ALWAYS_INLINE void Add(__m128 values, __m256d origin) {
      const __m256d distance = _mm256_cvtps_pd(values) - origin;
      if constexpr (kFused) {
        // Converting and subtracting keep the adders busy, so the multipliers add.
        sum = _mm256_fmadd_pd(distance, _mm256_set1_pd(1), sum);
        squares = _mm256_fmadd_pd(distance, distance, squares);
      } else {
        sum += distance;
        squares += distance * distance;
      }
    }
  };

  explicit Norms(const NormSets& sets)
      : sets_(sets), whole_(sets.width / 8 * 8), within_(I::Within(0, sets.width % 8)) {}

  ZEM_ALWAYS_INLINE void Measure(int64_t set, Moments& moments, int at) const {
    const float* row = sets_.in + set * sets_.rows_per_set * sets_.row_stride;
    const __m256 first = I::Set(row[0]);
    const __m256d origin = _mm256_cvtps_pd(_mm256_castps256_ps128(first));
    // Meanwhile the output comes into the second cache, if it fits there: a seventh faster.
    const int64_t values = sets_.rows_per_set * sets_.row_stride;
    const bool fetches = values > kCachedValues && values <= 128 * 1024;
    Sums a, b, c, d;
    for (int64_t y = 0; y < sets_.rows_per_set; ++y, row += sets_.row_stride) {
      const auto add = [&](int64_t x, Sums& low, Sums& high) {
        low.Add(_mm_loadu_ps(row + x), origin);
        high.Add(_mm_loadu_ps(row + x + 4), origin);
      };
      int64_t x = 0;
      for (; x + 16 <= whole_; x += 16) {
        add(x, a, b), add(x + 8, c, d);
        if (fetches) __builtin_prefetch(sets_.out + (row - sets_.in) + x, 0, 2);
      }
      if (x < whole_) add(x, a, b);
      if (whole_ == sets_.width) continue;
      const __m256 last =
          _mm256_blendv_ps(first, I::Load(row + whole_), _mm256_castsi256_ps(within_));
      c.Add(_mm256_castps256_ps128(last), origin);
      d.Add(_mm256_extractf128_ps(last, 1), origin);
    }
    const __m256d pairs = _mm256_hadd_pd((a.sum + b.sum) + (c.sum + d.sum),
                                         (a.squares + b.squares) + (c.squares + d.squares));
    const __m128d both = _mm256_castpd256_pd128(pairs) + _mm256_extractf128_pd(pairs, 1);
    moments.sums[at] = both[0];
    moments.squares[at] = both[1];
    moments.origins[at] = origin[0];
  }

  // formula(distance from the mean, load) for a row, where load(weights) gives those of the same
  // columns. The padding becomes 0.
  template <class Formula>
  ZEM_ALWAYS_INLINE void MapRow(int64_t row, float mean, Formula formula) const {
    const float* in = sets_.in + row * sets_.row_stride;
    float* out = sets_.out + row * sets_.row_stride;
#pragma GCC unroll 2
    for (int64_t x = 0; x < whole_; x += 8) {
      const auto load = [=](const float* weights) { return I::Load(weights + x); };
      I::Store(out + x, formula(I::Load(in + x) - mean, load));
    }
    if (whole_ == sets_.width) return;
    const auto load = [&](const float* weights) {
      return _mm256_maskload_ps(weights + whole_, within_);
    };
    const __m256 last = formula(I::Load(in + whole_) - mean, load);
    I::Store(out + whole_, _mm256_and_ps(last, _mm256_castsi256_ps(within_)));
  }

  ZEM_ALWAYS_INLINE void Scale(int64_t set, float mean, float scale) const {
    const int64_t first = set * sets_.rows_per_set;
    if (sets_.by_position) {
      for (int64_t y = 0; y < sets_.rows_per_set; ++y) {
        const float* factors = sets_.factors + y * sets_.width;
        const float* addends = sets_.addends + y * sets_.width;
        MapRow(first + y, mean, [=](__m256 distance, auto load) {
          return I::MulAdd(distance * scale, load(factors), load(addends));
        });
      }
      return;
    }
    // Sets that have learned something by channel are made of whole channels.
    const bool learned = sets_.factors || sets_.addends;
    const int64_t rows = learned ? sets_.rows_per_channel : sets_.rows_per_set;
    int64_t channel = learned ? first / rows % sets_.channels : 0;
    for (int64_t row = first; row < first + sets_.rows_per_set; row += rows, ++channel) {
      const __m256 factor = I::Set(sets_.factors ? scale * sets_.factors[channel] : scale);
      const __m256 addend = I::Set(sets_.addends ? sets_.addends[channel] : 0);
      for (int64_t y = 0; y < rows; ++y) {
        MapRow(row + y, mean,
               [=](__m256 distance, auto) { return I::MulAdd(distance, factor, addend); });
      }
    }
  }

  const NormSets sets_;
  const int64_t whole_;   // columns in whole vectors,
  const __m256i within_;  // and the lanes of the rest
};

}  // namespace

constinit const NormKernels NormKernels::kAvx = {Norms<false>::Normalise};
constinit const NormKernels NormKernels::kFma = {Norms<true>::Normalise};

}  // namespace zem
