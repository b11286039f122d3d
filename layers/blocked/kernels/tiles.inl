#include "layers/avx/kernels/tile_transforms.h"
#include "layers/blocked/kernels/lanes.h"

// The tile filter's transforms for a kernel of K x K. Pixels are vectors of channels, so they need
// no shuffles.
namespace zem {
namespace {

// Weights are transformed in double precision, since the points' factors aren't whole numbers.
template <int kLanes>
ZEM_ALWAYS_INLINE auto LoadDoubles(const float* p) {
  if constexpr (kLanes == 8)
    return _mm512_cvtps_pd(_mm256_loadu_ps(p));
  else
    return _mm256_cvtps_pd(_mm_loadu_ps(p));
}

// a * b + c, where b is a power of two: the product is exact, so that fusing changes nothing.
template <class D>
ZEM_ALWAYS_INLINE D ScaleAndAdd(D a, double b, D c) {
  if (b == 1) return c + a;
  if (b == -1) return c - a;
  if constexpr (sizeof a == 64)
    return _mm512_fmadd_pd(a, _mm512_set1_pd(b), c);
  else
    return a * b + c;
}

template <class I, int K>
struct TileFilter {
  using V = typename I::V;
  static constexpr int L = I::kLanes, M = TileStrip::kSide, T = M + K - 1;
  using Image = const BlockedImage<L>&;

  // Along one axis, whose elements lie `step` apart.
  template <class D>
  ZEM_ALWAYS_INLINE static D KernelAtPoint(int i, const D* kernel, int step) {
    if (i == 0) return kernel[0] * TilePoints<T>::factor[0];
    D sum = kernel[(K - 1) * step];
    if (i == T - 1) return sum;
#pragma GCC unroll 4
    for (int k = K - 2; k >= 0; --k) {
      sum = ScaleAndAdd(sum, TilePoints<T>::at[i], kernel[k * step]);
    }
    return sum * TilePoints<T>::factor[i];
  }

  // A kernel for each lane, whose elements are vectors.
  static void KernelsIntoPoints(const float* kernels, float* points, int64_t point_stride) {
    constexpr int kPart = L == 16 ? 8 : 4;
#pragma GCC unroll 2
    for (int first = 0; first < L; first += kPart) {
      decltype(LoadDoubles<kPart>(kernels)) taps[K * K], row[K];
#pragma GCC unroll 25
      for (int i = 0; i < K * K; ++i) taps[i] = LoadDoubles<kPart>(kernels + i * L + first);
      float* to = points + first;
#pragma GCC unroll 8
      for (int i = 0; i < T; ++i) {
#pragma GCC unroll 5
        for (int x = 0; x < K; ++x) row[x] = KernelAtPoint(i, taps + x, K);
#pragma GCC unroll 8
        for (int j = 0; j < T; ++j, to += point_stride) {
          const auto point = KernelAtPoint(j, row, 1);
          if constexpr (kPart == 8)
            _mm256_storeu_ps(to, _mm512_cvtpd_ps(point));
          else
            _mm_storeu_ps(to, _mm256_cvtpd_ps(point));
        }
      }
    }
  }

  // Rows that lie `apart` become the lanes of `count` vectors.
  static void Turn(const float* rows, int64_t apart, int used, int count, float* vectors) {
    constexpr int kAhead = 8 * K * K;
    int done = 0;
    if constexpr (L >= 8) {
      for (; used == L && done + 8 <= count; done += 8) {
        V eight[8];
#pragma GCC unroll 8
        for (int i = 0; i < 8; ++i) {
          const float* row = rows + i * apart + done;
          eight[i] = I::Join(_mm256_loadu_ps(row), _mm256_loadu_ps(row + (L - 8) * apart));
          __builtin_prefetch(row + kAhead);
          if (L > 8) __builtin_prefetch(row + (L - 8) * apart + kAhead);
        }
        Transpose<I>(eight);
#pragma GCC unroll 8
        for (int i = 0; i < 8; ++i) I::Store(vectors + (done + i) * L, eight[i]);
      }
    }
    for (; done < count; ++done) {
      for (int i = 0; i < used; ++i) vectors[done * L + i] = rows[i * apart + done];
    }
  }

  static void Weights(const float* kernels, int64_t apart, int outputs, int inputs, float* points,
                      int64_t point_stride) {
    constexpr int kInputs = 8;  // whose kernels take no scalar steps to be turned
    alignas(64) float turned[kInputs * K * K * L] = {};
    for (; inputs > 0; inputs -= kInputs, kernels += kInputs * K * K) {
      const int count = inputs < kInputs ? inputs : kInputs;
      Turn(kernels, apart, outputs, count * K * K, turned);
      for (int i = 0; i < count; ++i, points += L) {
        KernelsIntoPoints(turned + i * K * K * L, points, point_stride);
      }
    }
  }

  // work(tile of the strip, its first output row, its first output column)
  template <class Work>
  ZEM_ALWAYS_INLINE static void ForTiles(const TileStrip& strip, Work work) {
    int row = strip.tiles.first / strip.across, column = strip.tiles.first % strip.across;
    for (int i = 0; i < strip.tiles.size(); ++i) {
      work(i, row * M, column * M);
      if (++column == strip.across) column = 0, ++row;
    }
  }

  [[gnu::noinline]] static void IntoOne(const float* from, int64_t row_stride, float* to,
                                        int64_t point_stride) {
    V half[T][T];
#pragma GCC unroll 8
    for (int y = 0; y < T; ++y, from += row_stride) {
#pragma GCC unroll 8
      for (int x = 0; x < T; ++x) half[y][x] = I::Load(from + x * L);
      IntoTile<I>(half[y]);
    }
    IntoColumns(half, to, point_stride);
  }

  ZEM_ALWAYS_INLINE static void IntoColumns(const V (&half)[T][T], float* to,
                                            int64_t point_stride) {
#pragma GCC unroll 1
    for (int x = 0; x < T; ++x, to += point_stride) {
      V column[T];
#pragma GCC unroll 8
      for (int y = 0; y < T; ++y) column[y] = half[y][x];
      IntoTile<I>(column);
#pragma GCC unroll 8
      for (int y = 0; y < T; ++y) I::Store(to + y * T * point_stride, column[y]);
    }
  }

  static void Into(Image image, const TileStrip& tile_strip) {
    const BlockedImage<L> in = image;
    const TileStrip strip = tile_strip;
    for (int block = 0; block < in.blocks(); ++block) {
      float* to = strip.points + int64_t{block} * strip.tiles.size() * L;
      ForTiles(strip, [&](int tile, int top, int left) {
        top -= strip.pad_y;
        left -= strip.pad_x;
        if (top >= 0 && left >= 0 && top + T <= in.h && left + T <= in.w) {
          return IntoOne(in.at(0, block, top, left), in.row_stride(), to + tile * L,
                         strip.point_stride);
        }
        alignas(64) float copy[T][T][L];
        for (int y = 0; y < T; ++y) {
          const bool row_inside = unsigned(top + y) < unsigned(in.h);
#pragma GCC unroll 8
          for (int x = 0; x < T; ++x) {
            const bool inside = row_inside && unsigned(left + x) < unsigned(in.w);
            I::Store(copy[y][x], inside ? I::Load(in.at(0, block, top + y, left + x)) : V{});
          }
        }
        IntoOne(copy[0][0], T * L, to + tile * L, strip.point_stride);
      });
    }
  }

  ZEM_ALWAYS_INLINE static void OutOfColumns(const float* from, int64_t point_stride,
                                             V (&half)[T][M]) {
#pragma GCC unroll 1
    for (int x = 0; x < T; ++x, from += point_stride) {
      V column[T];
#pragma GCC unroll 8
      for (int y = 0; y < T; ++y) column[y] = I::Load(from + y * T * point_stride);
      OutOfTile<I, M>(column, half[x]);
    }
  }

  [[gnu::flatten]] static void OutOf(const TileStrip& tile_strip, const float* biases,
                                     const Activation& activation, Image image) {
    const BlockedImage<L> out = image;
    const TileStrip strip = tile_strip;
    for (int block = 0; block < out.blocks(); ++block) {
      const float* points = strip.points + int64_t{block} * strip.tiles.size() * L;
      const V bias = I::Load(biases + block * L);
      const typename I::Ints used = UsedLanes<I>(out.c, block);
      WithEpilogue<I>(activation, out.c, block, [&](auto formula) {
        ForTiles(strip, [&](int tile, int top, int left) {
          V half[T][M];
          OutOfColumns(points + tile * L, strip.point_stride, half);
          float* to = out.at(0, block, top, left);
          for (int y = 0; y < M && top + y < out.h; ++y, to += out.row_stride()) {
            V row[T], pixels[M];
#pragma GCC unroll 8
            for (int x = 0; x < T; ++x) row[x] = half[x][y];
            OutOfTile<I, M>(row, pixels);
#pragma GCC unroll 4
            for (int x = 0; x < M; ++x) {
              if (left + x < out.w) StoreUsed<I>(to + x * L, formula(pixels[x] + bias), used);
            }
          }
        });
      });
    }
  }

  static constexpr typename BlockedKernels<L>::Tiles kKernels = {T, Weights, Into, OutOf};
};

}  // namespace
}  // namespace zem
