#include "layers/avx/kernels/vector_math.h"

namespace zem {
namespace {

// Half the lanes of a vector, and a register of as many doubles.
template <int kLanes>
struct Halves {
  typedef float Floats __attribute__((vector_size(2 * kLanes)));
  typedef double Doubles __attribute__((vector_size(4 * kLanes)));
  typedef uint64_t Bits __attribute__((vector_size(4 * kLanes)));
};

template <class I>
struct Softmax {
  using V = typename I::V;
  using View = SoftmaxKernels::View;
  using Half = typename Halves<I::kLanes>::Floats;
  using Doubles = typename Halves<I::kLanes>::Doubles;
  using Bits = typename Halves<I::kLanes>::Bits;

  // Columns that go through all channels together. Planes often lie a multiple of 4096 bytes apart
  // and so push each other out of the cache: one vector at a time ran 9 times slower.
  static constexpr int kStrip = 128;

  // For x from -128 to 88, within 1e-11 before it is rounded, which is closer than expf gets.
  ZEM_ALWAYS_INLINE static Doubles ExpOfDoubles(Doubles x) {
    // Added to a number, this leaves the nearest integer, biased as an exponent, in the low bits.
    constexpr double kRounder = 0x1.8p52 + 1023;
    const Doubles rounded = x * 1.4426950408889634 + kRounder;
    const Doubles r = x - (rounded - kRounder) * 0.6931471805599453;
    // Taylor's series in pairs of terms, which don't wait for each other.
    const Doubles r2 = r * r, r4 = r2 * r2;
    const Doubles low = (r + 1.0) + r2 * (r * (1.0 / 6) + 0.5);
    const Doubles middle = (r * (1.0 / 120) + 1.0 / 24) + r2 * (r * (1.0 / 5040) + 1.0 / 720);
    const Doubles high = r * (1.0 / 362880) + 1.0 / 40320;
    return (low + r4 * (middle + r4 * high)) * Doubles(Bits(rounded) << 52);
  }

  // For x up to 88. A NaN stays a NaN.
  ZEM_ALWAYS_INLINE static V ExactExp(V x) {
    const V v = I::Max(I::Set(-128.0f), x);  // the result is 0 from -104 on
    if constexpr (I::kLanes == 8) {
      const auto of = [&](Half half) {
        return _mm256_cvtpd_ps(ExpOfDoubles(_mm256_cvtps_pd(half)));
      };
      return _mm256_set_m128(of(_mm256_extractf128_ps(v, 1)), of(_mm256_castps256_ps128(v)));
    } else {
      const auto of = [&](Half half) {
        return _mm512_cvtpd_ps(ExpOfDoubles(_mm512_cvtps_pd(half)));
      };
      return I::Join(of(I::Eight(v, 0)), of(I::Eight(v, 1)));
    }
  }

  template <bool kExact>
  ZEM_ALWAYS_INLINE static V Power(V x) {
    return kExact ? ExactExp(x) : Exp<I>(x);
  }

  // step(vector, column, floats left) along a strip. Only the last vector has to mind its end.
  template <class Step>
  ZEM_ALWAYS_INLINE static void Along(int count, Step step) {
    const int whole = count / I::kLanes;
    for (int v = 0; v < whole; ++v) step(v, v * I::kLanes, I::kLanes);
    if (count % I::kLanes) step(whole, whole * I::kLanes, count % I::kLanes);
  }

  template <bool kExact>
  ZEM_ALWAYS_INLINE static void Strip(const float* from, int64_t from_step, float* to,
                                      int64_t to_step, int channels, int count) {
    V largest[kStrip / I::kLanes], sums[kStrip / I::kLanes];
    Along(count, [&](int v, int x, int left) {
      largest[v] = I::Load(from + x, left);
      sums[v] = I::Set(0);
    });
    for (int ch = 1; ch < channels; ++ch) {
      Along(count, [&](int v, int x, int left) {
        largest[v] = I::Max(I::Load(from + ch * from_step + x, left), largest[v]);
      });
    }
    for (int ch = 0; ch < channels; ++ch) {
      const auto below = [&](int v, int x, int left) {
        return I::Load(from + ch * from_step + x, left) - largest[v];
      };
      // In one loop the exponential's steps wait for each other for longer than the processor
      // looks ahead.
      V rests[kStrip / I::kLanes], scales[kStrip / I::kLanes];
      if constexpr (!kExact) {
        Along(count, [&](int v, int x, int left) {
          ReduceForExp<I>(below(v, x, left), rests[v], scales[v]);
        });
      }
      Along(count, [&](int v, int x, int left) {
        const V power = kExact ? ExactExp(below(v, x, left)) : ExpOfReduced<I>(rests[v], scales[v]);
        I::Store(to + ch * to_step + x, power, left);
        sums[v] += power;
      });
    }
    for (int ch = 0; ch < channels; ++ch) {
      float* power = to + ch * to_step;
      Along(count, [&](int v, int x, int left) {
        I::Store(power + x, I::Load(power + x, left) / sums[v], left);
      });
    }
  }

  // Of a single column's vectors only one lane would count, so its channels are put side by side.
  // The bits are those of Strip.
  template <bool kExact>
  ZEM_ALWAYS_INLINE static void Position(const float* from, int64_t from_step, float* to,
                                         int64_t to_step, int channels) {
    float largest = from[0], sum = 0, piece[kStrip] = {};
    for (int ch = 1; ch < channels; ++ch) {
      largest = from[ch * from_step] > largest ? from[ch * from_step] : largest;
    }
    for (int64_t first = 0; first < channels; first += kStrip) {
      const int count = channels - first < kStrip ? channels - first : kStrip;
      for (int i = 0; i < count; ++i) piece[i] = from[(first + i) * from_step] - largest;
      for (int i = 0; i < count; i += I::kLanes) {
        I::Store(piece + i, Power<kExact>(I::Load(piece + i, I::kLanes)), I::kLanes);
      }
      for (int i = 0; i < count; ++i) sum += to[(first + i) * to_step] = piece[i];
    }
    for (int ch = 0; ch < channels; ++ch) to[ch * to_step] /= sum;
  }

  // The rows of a band are one run, padding and all: lanes don't mix.
  template <bool kExact>
  [[gnu::flatten]] static void Run(View in, View out, Band rows) {
    if (out.c == 0) return;
    const int64_t count = rows.size() * out.row_stride;
    for (int b = 0; b < out.n; ++b) {
      if (out.w == 1 && out.c >= 8) {
        for (int y = rows.first; y < rows.end; ++y) {
          Position<kExact>(in.row(b, 0, y), in.plane_stride, out.row(b, 0, y), out.plane_stride,
                           out.c);
        }
        continue;
      }
      for (int64_t x = 0; x < count; x += kStrip) {
        Strip<kExact>(in.row(b, 0, rows.first) + x, in.plane_stride, out.row(b, 0, rows.first) + x,
                      out.plane_stride, out.c, count - x < kStrip ? count - x : kStrip);
      }
    }
  }

  static constexpr SoftmaxKernels kKernels = {Run<true>, Run<false>};
};

}  // namespace
}  // namespace zem
