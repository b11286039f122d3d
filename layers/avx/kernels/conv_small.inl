#include "layers/avx/kernels/conv_narrow.inl"
#include "layers/avx/kernels/conv_tiles.inl"

// The tile filter for small planes, whose few tiles would leave most lanes empty: here lanes are
// output channels. Tiles of 4x4 give 2x2 outputs each.
namespace zem {
namespace {

template <class I>
struct SmallTiles {
  using V = typename I::V;
  using Filter = TileFilter<I, 4, 3>;
  static constexpr int kLanes = I::kLanes, kPoints = Filter::kPoints;
  // Sums that stay in registers: vectors of outputs x tiles.
  static constexpr int kVectors = 2, kSpots = kLanes == 16 ? 12 : 5;
  static constexpr int kWidth = kVectors * kLanes;
  static_assert(kSmallTileOutputs % kWidth == 0);

  // For a multiple of 16 outputs. Weights lie in the order in which they are read, which is what
  // the processor can foresee: blocks of kWidth outputs, points, inputs.
  static void PackKernels(const float* weights, int outputs, int inputs, float* packed) {
    const int64_t apart = int64_t{inputs} * 9;
    __m256 points[kPoints];
    for (int o = 0; o < outputs; o += 8) {
      const int first = o / kWidth * kWidth;
      const int64_t width = Min(kWidth, outputs - first);
      float* const block = packed + int64_t{first} * inputs * kPoints + o - first;
      for (int c = 0; c < inputs; ++c) {
        Filter::TransformKernels(weights + o * apart + c * 9, apart, 8, points);
        for (int i = 0; i < kPoints; ++i)
          _mm256_storeu_ps(block + (int64_t{i} * inputs + c) * width, points[i]);
      }
    }
  }

  // Floats from a point's inputs or products to the next point's. Inputs are stored a vector at a
  // time, which may reach behind the last.
  static int64_t Apart(const ConvJob& j, int tiles) { return int64_t{j.in.c} * tiles + 16; }
  static int64_t Made(int tiles) { return int64_t{tiles} * kWidth + 16; }
  static int64_t Scratch(const ConvJob& j, int tiles) {
    return kPoints * (Apart(j, tiles) + Made(tiles));
  }

  // A row of tiles of one channel: down the columns of whole rows, then along them. Each point's
  // tiles follow each other.
  static void Into(const ConvJob& j, int channel, int top, int64_t apart, float* to) {
    const float* rows[4];
    int widths[4];
    for (int i = 0; i < 4; ++i) {
      const bool inside = top + i >= 0 && top + i < j.in.h;
      rows[i] = j.in.row(0, channel, inside ? top + i : 0);
      widths[i] = inside ? j.in.w : 0;
    }
    // The last lane lacks the columns that it shares with the next tile.
    for (int x = 0; x < Filter::Across(j); x += kLanes - 1) {
      const int from = 2 * x - j.pad_x;
      V left[4], right[4];
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) {
        left[i] = I::LoadWithin(rows[i], from, widths[i]);
        right[i] = I::LoadWithin(rows[i], from + kLanes, widths[i]);
      }
      IntoTile<I>(left);
      IntoTile<I>(right);
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) {
        const V even = I::Even(left[i], right[i]), odd = I::Odd(left[i], right[i]);
        V points[4] = {even, odd, I::OneOn(even, even), I::OneOn(odd, odd)};
        IntoTile<I>(points);
#pragma GCC unroll 4
        for (int q = 0; q < 4; ++q) I::Store(to + (i * 4 + q) * apart + x, points[q]);
      }
    }
  }

  static void AllInto(const ConvJob& j, Band rows, float* points) {
    const int across = Filter::Across(j), tiles = rows.size() * across;
    for (int c = 0; c < j.in.c; ++c) {
      for (int y = rows.first; y < rows.end; ++y, points += across)
        Into(j, c, y * 2 - j.pad_y, Apart(j, tiles), points);
    }
  }

  // N vectors of outputs for P tiles.
  template <int N, int P>
  [[gnu::noinline]] static void Spots(int inputs, const float* w, const float* in, int tiles,
                                      float* to) {
    V sums[P][N] = {};
    AddAtPlaces<I>(
        inputs, [=](int c, int v) { return w + (int64_t{c} * N + v) * kLanes; },
        [=](int c, int p) { return in[int64_t{c} * tiles + p]; }, sums);
#pragma GCC unroll 16
    for (int p = 0; p < P; ++p) {
#pragma GCC unroll 16
      for (int v = 0; v < N; ++v) I::Store(to + p * kWidth + v * kLanes, sums[p][v]);
    }
  }

  static void Multiply(int vectors, int inputs, const float* w, const float* in, int tiles,
                       float* to) {
    const int groups = (tiles + kSpots - 1) / kSpots;
    for (int g = 0; g < groups; ++g) {
      const int first = tiles * g / groups, end = tiles * (g + 1) / groups;
      WithConstant<kVectors>(vectors, [&](auto n) {
        WithConstant<kSpots>(end - first, [&](auto p) {
          Spots<n, p>(inputs, w, in + first, tiles, to + first * kWidth);
        });
      });
    }
  }

  // Up to four tiles of a row, which give two rows of eight columns, for a vector of channels.
  static void OutOf(const ConvJob& j, int channel, int y, int x, int count, int64_t made,
                    const float* products) {
    V out[2][8] = {};
    const V bias = I::Load(j.bias + channel);
    for (int k = 0; k < count; ++k, products += kWidth) {
      V half[4][2];
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) {
        V points[4];
#pragma GCC unroll 4
        for (int q = 0; q < 4; ++q) points[q] = I::Load(products + (i * 4 + q) * made);
        OutOfTile<I>(points, half[i]);
      }
#pragma GCC unroll 2
      for (int q = 0; q < 2; ++q) {
        const V points[4] = {half[0][q], half[1][q], half[2][q], half[3][q]};
        V column[2];
        OutOfTile<I>(points, column);
        out[0][2 * k + q] = I::Add(column[0], bias);
        out[1][2 * k + q] = I::Add(column[1], bias);
      }
    }
    for (int i = 0; i < 2 && y + i < j.out.h; ++i)
      FinishColumns<I>(j, channel, kLanes, out[i], j.out.row(0, channel, y + i) + x);
  }

  // For whole rows of tiles, and outputs from a multiple of kSmallTileOutputs on.
  static void Run(const ConvJob& j, const TileRange& range, float* scratch) {
    const int tiles = range.tiles.size(), across = Filter::Across(j);
    const Band rows = {range.tiles.first / across, range.tiles.end / across};
    const int64_t apart = Apart(j, tiles), made = Made(tiles);
    float* const products = scratch + kPoints * apart;
    AllInto(j, rows, scratch);
    for (int o = range.outputs.first; o < range.outputs.end; o += kWidth) {
      const int vectors = static_cast<int>(Min(kVectors, (range.outputs.end - o) / kLanes));
      const int outputs = vectors * kLanes;
      const float* w = j.weights + int64_t{o} * j.in.c * kPoints;
      for (int i = 0; i < kPoints; ++i, w += int64_t{outputs} * j.in.c)
        Multiply(vectors, j.in.c, w, scratch + i * apart, tiles, products + i * made);
      for (int c = 0; c < outputs; c += kLanes) {
        for (int t = 0; t < tiles; t += across) {
          for (int x = 0; x < across; x += 4) {
            OutOf(j, o + c, (rows.first + t / across) * 2, 2 * x,
                  static_cast<int>(Min(4, across - x)), made, products + (t + x) * kWidth + c);
          }
        }
      }
    }
  }

  static constexpr TileKernels kKernels = {Filter::Tiles, PackKernels, Scratch, Run};
};

template <class I>
const TileKernels& FindTileKernels(int tile, int kernel) {
  if (tile == 4) return SmallTiles<I>::kKernels;
  if (kernel == 3) return tile == 6 ? TileFilter<I, 6, 3>::kKernels : TileFilter<I, 8, 3>::kKernels;
  return tile == 6 ? TileFilter<I, 6, 5>::kKernels : TileFilter<I, 8, 5>::kKernels;
}

}  // namespace
}  // namespace zem
