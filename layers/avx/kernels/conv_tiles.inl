#include "layers/avx/kernels/products.h"
#include "layers/avx/kernels/tile_transforms.h"

// Winograd's minimal filtering for K x K kernels at stride 1: T x T input tiles, which overlap,
// give kSide x kSide outputs each. Between the transforms, each of the T² points is a 1x1 layer.
namespace zem {
namespace {

// RawProducts for a few tiles, which would leave most lanes of a vector empty: here a vector holds
// 8 outputs of each of two tiles. M blocks of 8 outputs, 2 * N tiles.
template <class I, int M, int N>
[[gnu::noinline]] void FewTiles(int products, const float* w, const float* tiles, float* panel) {
  using V = typename I::V;
  using Ints = typename I::Ints;
  const Ints lane = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  V sums[M][N] = {};
  for (int i = 0; i < products; ++i, tiles += kPanel<I>) {
    // The next blocks' weights, which come from far away and slower than this works.
    for (int m = 0; m < M; m += 2) __builtin_prefetch(w + (int64_t{M} * (products + i) + m) * 8);
    const V all = I::Load(tiles);
    V x[N];
#pragma GCC unroll 16
    for (int n = 0; n < N; ++n) x[n] = __builtin_shuffle(all, lane / 8 + 2 * n);
#pragma GCC unroll 16
    for (int m = 0; m < M; ++m) {
      const V factors = I::Repeat(_mm256_loadu_ps(w + (int64_t{m} * products + i) * 8));
#pragma GCC unroll 16
      for (int n = 0; n < N; ++n) sums[m][n] = I::MulAdd(factors, x[n], sums[m][n]);
    }
  }
#pragma GCC unroll 16
  for (int m = 0; m < M; ++m) {
    V rows[8] = {};
#pragma GCC unroll 16
    for (int n = 0; n < N; ++n) rows[n] = sums[m][n];
    Transpose<I>(rows);
#pragma GCC unroll 8
    for (int o = 0; o < 8; ++o, panel += kPanel<I>)
      I::Store(panel, __builtin_shuffle(rows[o], lane % 2 * 8 + lane / 2));
  }
}

template <class I, int T, int K>
struct TileFilter {
  using V = typename I::V;
  static constexpr int kSide = T - K + 1, kPoints = T * T, kLanes = I::kLanes;
  static constexpr int kMade = 16;  // outputs whose weights stay in the cache until they are used

  static int Across(const ConvJob& j) { return (j.out.w + kSide - 1) / kSide; }
  static int Tiles(const ConvJob& j) { return Across(j) * ((j.out.h + kSide - 1) / kSide); }

  // Lanes are up to eight outputs, whose kernels lie `apart`.
  static void TransformKernels(const float* weights, int64_t apart, int count,
                               __m256 (&points)[kPoints]) {
    __m256 kernels[K * K] = {};
    int turned = 0;
    for (; count == 8 && turned + 8 <= K * K; turned += 8) {
      __m256 eight[8];
#pragma GCC unroll 8
      for (int o = 0; o < 8; ++o) eight[o] = _mm256_loadu_ps(weights + o * apart + turned);
      Transpose<Vector8<false>>(eight);
#pragma GCC unroll 8
      for (int i = 0; i < 8; ++i) kernels[turned + i] = eight[i];
    }
    for (int o = 0; o < count; ++o) {
      for (int i = turned; i < K * K; ++i) kernels[i][o] = weights[o * apart + i];
    }
    KernelsIntoTile<T, K>(kernels, points);
  }

  static void PackKernels(const float* weights, int outputs, int inputs, float* packed) {
    PackKernels(weights, outputs, inputs, PackedSize(outputs, inputs), packed);
  }

  // Each point's matrix lies `matrix` floats behind the last one's.
  static void PackKernels(const float* weights, int outputs, int inputs, int64_t matrix,
                          float* packed) {
    // The points' matrices evict each other from the cache, so each gets whole lines at a time.
    constexpr int kChannels = 8;
    const int64_t apart = int64_t{inputs} * K * K;
    __m256 points[kChannels][kPoints];
    for (int o = 0; o < outputs; o += 8) {
      for (int first = 0; first < inputs; first += kChannels) {
        const int count = static_cast<int>(Min(kChannels, inputs - first));
        for (int c = 0; c < count; ++c) {
          TransformKernels(weights + o * apart + (first + c) * K * K, apart,
                           static_cast<int>(Min(8, outputs - o)), points[c]);
        }
        if (I::kOutputs == 8 && o + 8 <= outputs) {
          float* to = packed + WeightPlace<I>(o, first, outputs, inputs);
          for (int i = 0; i < kPoints; ++i, to += matrix) {
            for (int c = 0; c < count; ++c) _mm256_storeu_ps(to + c * 8, points[c][i]);
          }
          continue;
        }
        for (int half = 0; half < 8 && o + half < outputs; half += 4) {
          float* to = packed + WeightPlace<I>(o + half, first, outputs, inputs);
          const int width = BlockWidth<I>(outputs, (o + half) / I::kOutputs * I::kOutputs);
          for (int i = 0; i < kPoints; ++i, to += matrix) {
            for (int c = 0; c < count; ++c)
              _mm_storeu_ps(to + c * width,
                            _mm_load_ps(reinterpret_cast<const float*>(&points[c][i]) + half));
          }
        }
      }
    }
  }

  // Floats from a point's panels to the next point's. A multiple of 4096 bytes halves the speed.
  static int64_t Apart(int channels, int count) {
    return int64_t{channels} * ((count + kPanel<I> - 1) / kPanel<I> * kPanel<I>)+16;
  }
  static int64_t MadeApart(const ConvJob& j) { return PackedSize(kMade, j.in.c) + 16; }
  static int Padded(int outputs) { return (outputs + 3) / 4 * 4; }
  static int64_t Scratch(const ConvJob& j, int count) {
    const int64_t made = j.weights ? 0 : kPoints * MadeApart(j);
    const int outputs = j.weights ? Padded(j.out.c) : kMade;  // at a time
    return T * 8 * kLanes + kPoints * (Apart(j.in.c, count) + Apart(outputs, count)) + made;
  }

  struct Tile {
    int y, x;  // of its first input, which may lie in the border
    bool inside;
  };

  static Tile FindTile(const ConvJob& j, int number) {
    const int across = Across(j);
    const int y = number / across * kSide - j.pad_y, x = number % across * kSide - j.pad_x;
    return {y, x, y >= 0 && x >= 0 && y + T <= j.in.h && x + 8 <= j.in.w};
  }

  ZEM_ALWAYS_INLINE static __m256 LoadRow(const ConvJob& j, const float* plane, const Tile& tile,
                                          int row) {
    const int y = tile.y + row;
    if (y < 0 || y >= j.in.h) return _mm256_setzero_ps();
    return Vector8<false>::LoadWithin(plane + y * j.in.row_stride, tile.x, j.in.w);
  }

  // One column of vectors: a tile's rows, and beside them those of the tile 8 further on.
  ZEM_ALWAYS_INLINE static void LoadTile(const ConvJob& j, const float* plane, const Tile* tile,
                                         V (&rows)[T]) {
    const Tile &a = tile[0], &b = tile[kLanes - 8];
    const int64_t pitch = j.in.row_stride;
    if (a.inside && b.inside) {
      const float *from_a = plane + a.y * pitch + a.x, *from_b = plane + b.y * pitch + b.x;
#pragma GCC unroll 8
      for (int i = 0; i < T; ++i)
        rows[i] = I::Join(_mm256_loadu_ps(from_a + i * pitch), _mm256_loadu_ps(from_b + i * pitch));
      return;
    }
#pragma GCC unroll 8
    for (int i = 0; i < T; ++i) {
      const __m256 left = LoadRow(j, plane, a, i);
      rows[i] = I::Join(left, kLanes > 8 ? LoadRow(j, plane, b, i) : left);
    }
  }

  // The next channel's lines, three tiles to a line: a neighbour may have written them, and what
  // another core has comes slowly.
  ZEM_ALWAYS_INLINE static void FetchAhead(const ConvJob& j, const float* plane, const Tile& tile) {
    const float* next = plane + j.in.plane_stride + tile.y * j.in.row_stride + tile.x;
#pragma GCC unroll 8
    for (int i = 0; i < T; ++i) __builtin_prefetch(next + i * j.in.row_stride);
  }

  // kLanes tiles of one channel: down the columns, turned, and down again. Lanes are then tiles.
  static void Into(const ConvJob& j, const float* plane, const Tile* tiles, float* turned,
                   int64_t apart, float* panel) {
    for (int k = 0; k < 8; ++k) {
      if (k % 3 == 0) {
        for (int half = 0; half < kLanes; half += 8) FetchAhead(j, plane, tiles[half + k]);
      }
      V rows[T];
      LoadTile(j, plane, tiles + k, rows);
      IntoTile<I>(rows);
#pragma GCC unroll 8
      for (int i = 0; i < T; ++i) I::Store(turned + (i * 8 + k) * kLanes, rows[i]);
    }
    for (int i = 0; i < T; ++i) {
      V columns[8];
#pragma GCC unroll 8
      for (int k = 0; k < 8; ++k) columns[k] = I::Load(turned + (i * 8 + k) * kLanes);
      Transpose<I>(columns);
      V points[T];
#pragma GCC unroll 8
      for (int q = 0; q < T; ++q) points[q] = columns[q];
      IntoTile<I>(points);
#pragma GCC unroll 8
      for (int q = 0; q < T; ++q) I::Store(panel + (i * T + q) * apart, points[q]);
    }
  }

  static void AllInto(const ConvJob& j, const TileRange& range, float* turned, float* panels) {
    const int64_t apart = Apart(j.in.c, range.tiles.size());
    for (int p = 0; p < range.tiles.size(); p += kPanel<I>) {
      const int count = static_cast<int>(Min(kPanel<I>, range.tiles.size() - p));
      const int padded = (count + kLanes - 1) / kLanes * kLanes;
      Tile tiles[kPanel<I>];
      for (int k = 0; k < padded; ++k)
        tiles[k] = FindTile(j, range.tiles.first + p + static_cast<int>(Min(k, count - 1)));
      for (int c = 0; c < j.in.c; ++c) {
        float* panel = panels + int64_t{p} * j.in.c + c * kPanel<I>;
        for (int t = 0; t < padded; t += kLanes)
          Into(j, j.in.plane(0, c), tiles + t, turned, apart, panel + t);
      }
    }
  }

  // The weights are those of the outputs of `packed`, in matrices that lie `matrix` floats apart.
  static void MultiplyAll(const ConvJob& j, const TileRange& range, const float* weights,
                          Band packed, int64_t matrix, const float* panels, float* products) {
    const int channels = Padded(range.outputs.size());
    const int64_t apart = Apart(j.in.c, range.tiles.size()),
                  made = Apart(channels, range.tiles.size());
    for (int i = 0; i < kPoints; ++i) {
      for (int p = 0; p < range.tiles.size(); p += kPanel<I>) {
        const int64_t vectors = (range.tiles.size() - p + kLanes - 1) / kLanes;
        const Panel in{panels + i * apart + int64_t{p} * j.in.c, kPanel<I>};
        float* to = products + i * made + int64_t{p} * channels;
        const auto at = [&](int output) {
          return weights + i * matrix + int64_t{output - packed.first} * j.in.c;
        };
        int o = range.outputs.first;
        if constexpr (kLanes == 16) {
          constexpr int kBlocks = 4, kFew = 12;
          // The last block may be of 4 outputs, which aren't for this.
          const int end = static_cast<int>(Min(range.outputs.end, (packed.end + 3) / 8 * 8));
          while (range.tiles.size() - p <= kFew && o < end) {
            const int64_t blocks = Min(kBlocks, (end - o + 7) / 8);
            WithConstant<kBlocks>(blocks, [&](auto m) {
              WithConstant<kFew / 2>((range.tiles.size() - p + 1) / 2, [&](auto n) {
                FewTiles<I, m, n>(j.in.c, at(o), in.data, to);
              });
            });
            o += blocks * 8;
            to += blocks * 8 * kPanel<I>;
          }
        }
        for (; o < range.outputs.end; o += I::kOutputs, to += I::kOutputs * kPanel<I>) {
          RawBlock<I>(BlockWidth<I>(packed.end, o), vectors, j.in.c, at(o), in, to);
        }
      }
    }
  }

  // kLanes tiles of one channel: along the rows, down the columns, and turned back into rows.
  ZEM_ALWAYS_INLINE static void OutOf(const ConvJob& j, const LastStep& last, int channel,
                                      const float* products, int64_t made, V (&out)[kSide][8]) {
    const V bias = I::Set(j.bias[channel]);
    V half[T][kSide];
#pragma GCC unroll 8
    for (int i = 0; i < T; ++i) {
      V points[T];
#pragma GCC unroll 8
      for (int q = 0; q < T; ++q) points[q] = I::Load(products + (i * T + q) * made);
      OutOfTile<I>(points, half[i]);
    }
#pragma GCC unroll 8
    for (int q = 0; q < kSide; ++q) {
      V points[T], column[kSide];
#pragma GCC unroll 8
      for (int i = 0; i < T; ++i) points[i] = half[i][q];
      OutOfTile<I>(points, column);
#pragma GCC unroll 8
      for (int i = 0; i < kSide; ++i) column[i] = I::Add(column[i], bias);
      ApplyToChannel<I>(last, channel, column);
#pragma GCC unroll 8
      for (int i = 0; i < kSide; ++i) out[i][q] = column[i];
    }
#pragma GCC unroll 8
    for (int i = 0; i < kSide; ++i) {
#pragma GCC unroll 8
      for (int q = kSide; q < 8; ++q) out[i][q] = I::Set(0);
    }
  }

  ZEM_ALWAYS_INLINE static void StoreRow(float* to, __m256 row, int room) {
    const __m128 low = _mm256_castps256_ps128(row);
    if (room >= kSide) {
      if constexpr (kSide == 2) _mm_storel_pi(reinterpret_cast<__m64*>(to), low);
      if constexpr (kSide >= 4) _mm_storeu_ps(to, low);
      if constexpr (kSide == 6)
        _mm_storel_pi(reinterpret_cast<__m64*>(to + 4), _mm256_extractf128_ps(row, 1));
      return;
    }
    alignas(32) float lanes[8];
    _mm256_store_ps(lanes, row);
    for (int x = 0; x < room; ++x) to[x] = lanes[x];
  }

  static void AllOutOf(const ConvJob& j, const TileRange& range, const float* products) {
    const int channels = Padded(range.outputs.size()), across = Across(j);
    const int64_t made = Apart(channels, range.tiles.size()), pitch = j.out.row_stride;
    LastStep first = j.last;
    const LastStep rest = CutAtSum(first);
    for (int t = 0; t < range.tiles.size(); t += kLanes) {
      const int count = static_cast<int>(Min(kLanes, range.tiles.size() - t));
      int ys[kLanes], xs[kLanes];
      for (int k = 0; k < count; ++k) {
        ys[k] = (range.tiles.first + t + k) / across * kSide;
        xs[k] = (range.tiles.first + t + k) % across * kSide;
      }
      const float* from = products + int64_t{t / kPanel<I> * kPanel<I>} * channels + t % kPanel<I>;
      for (int c = range.outputs.first; c < range.outputs.end; ++c, from += kPanel<I>) {
        float* plane = j.out.plane(0, c);
        for (int k = 0; k < count; k += 3) {  // for writing, as in FetchAhead
          for (int i = 0; i < kSide; ++i) {
            const float* next = plane + j.out.plane_stride + (ys[k] + i) * pitch + xs[k];
            __builtin_prefetch(next, 1);
            if (rest.summands) __builtin_prefetch(Beside(rest, next));
          }
        }
        V out[kSide][8];
        OutOf(j, first, c, from, made, out);
        for (int i = 0; i < kSide; ++i) {
          Transpose<I>(out[i]);
          if (rest.summands) {
            const auto row = [&](int tile) {
              if (tile >= count || ys[tile] + i >= j.out.h) return _mm256_setzero_ps();
              return Vector8<false>::LoadWithin(Beside(rest, plane + (ys[tile] + i) * pitch),
                                                xs[tile], j.out.w);
            };
            ApplyToChannel<I>(rest, c, out[i],
                              [&](int k) { return I::Join(row(k), row(kLanes - 8 + k)); });
          }
          for (int half = 0; half < kLanes; half += 8) {
#pragma GCC unroll 8
            for (int k = 0; k < 8; ++k) {
              const int tile = half + k;
              if (tile >= count || ys[tile] + i >= j.out.h) continue;
              StoreRow(plane + (ys[tile] + i) * pitch + xs[tile], I::Eight(out[i][k], half),
                       j.out.w - xs[tile]);
            }
          }
        }
      }
    }
  }

  static void Run(const ConvJob& j, const TileRange& range, float* scratch) {
    float* panels = scratch + T * 8 * kLanes;
    float* products = panels + kPoints * Apart(j.in.c, range.tiles.size());
    AllInto(j, range, scratch, panels);
    if (j.weights) {
      MultiplyAll(j, range, j.weights, {0, j.out.c}, PackedSize(j.out.c, j.in.c), panels, products);
      return AllOutOf(j, range, products);
    }
    float* made = products + kPoints * Apart(kMade, range.tiles.size());
    const int64_t matrix = MadeApart(j);
    for (TileRange few = range; few.outputs.first < range.outputs.end;
         few.outputs.first = few.outputs.end) {
      few.outputs.end = static_cast<int>(Min(few.outputs.first + kMade, range.outputs.end));
      PackKernels(range.kernels + int64_t{few.outputs.first} * j.in.c * K * K, few.outputs.size(),
                  j.in.c, matrix, made);
      MultiplyAll(j, few, made, few.outputs, matrix, panels, products);
      AllOutOf(j, few, products);
    }
  }

  static constexpr TileKernels kKernels = {Tiles, PackKernels, Scratch, Run};
};

}  // namespace
}  // namespace zem
