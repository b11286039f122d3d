#include "layers/avx/kernels/tile_transforms.h"
#include "layers/blocked/kernels/lanes.h"

// The tile filter's transforms for a kernel of K x K. Pixels are vectors of channels, so they need
// no shuffles.
namespace zem {
namespace {

template <class I, int K>
struct TileFilter {
  using V = typename I::V;
  static constexpr int L = I::kLanes, M = TileStrip::kSide, T = M + K - 1;
  using Image = const BlockedImage<L>&;

  static void Weights(const float* kernel, float* points) {
    double rows[T][K];
    for (int i = 0; i < T; ++i) {
      for (int x = 0; x < K; ++x) rows[i][x] = KernelAt<T, K>(i, kernel + x, K);
      for (int j = 0; j < T; ++j) points[i * T + j] = KernelAt<T, K>(j, rows[i], 1);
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
