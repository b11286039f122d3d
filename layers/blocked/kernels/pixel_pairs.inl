#include "layers/blocked/kernels/blocked_kernels.inl"
#include "layers/blocked/kernels/c4_vectors.h"

// Kernels for blocks of 4 that fill a vector of 8 with two pixels.

namespace zem {
namespace {

template <class I, int kStride>
struct DepthwisePairs {
  using V = typename I::V;
  using Image = const BlockedImage<4>&;
  static constexpr int kRows = 4 / kStride, kInRows = (kRows - 1) * kStride + 3;

  // Pixel x from `column` on and the one a stride behind it. Columns and widths count floats.
  template <bool kAtEdge>
  ZEM_ALWAYS_INLINE static V Load(const float* row, int64_t column, int width, int x) {
    const auto from = [=](int pixel) {
      return kAtEdge ? I::LoadWithin(row, column + 4 * pixel, width)
                     : I::Load(row + column + 4 * pixel);
    };
    if (kStride == 1) return from(x);
    // Whole vectors, which neighbouring taps share.
    return x % 2 ? I::HighQuarters(from(x - 1), from(x + 1)) : I::LowQuarters(from(x), from(x + 2));
  }

  // kRows rows of kVectors pairs share their loads.
  template <int kVectors, bool kAtEdge>
  ZEM_ALWAYS_INLINE static void Patch(const float* const (&in)[kInRows], int64_t in_column,
                                      int in_width, float* const (&out)[kRows], int64_t column,
                                      int width, const V (&taps)[9], const float* bias) {
    constexpr int kApart = 2 * kStride;  // the input's pixels from one vector to the next
    V sums[kRows][kVectors];
#pragma GCC unroll 8
    for (int y = 0; y < kInRows; ++y) {
#pragma GCC unroll 8
      for (int x = 0; x < (kVectors - 1) * kApart + 3; ++x) {
        V value = Load<kAtEdge>(in[y], in_column, in_width, x);
        asm("" : "+x"(value));  // or g++ loads it anew for every product
#pragma GCC unroll 9
        for (int tap = 0; tap < 9; ++tap) {
          const int top = y - tap / 3, left = x - tap % 3;
          if (top < 0 || top % kStride != 0 || left < 0 || left % kApart != 0) continue;
          const int row = top / kStride, vector = left / kApart;
          if (row >= kRows || vector >= kVectors) continue;
          V& sum = sums[row][vector];
          sum = I::MulAdd(value, taps[tap], tap == 0 ? RepeatPixel<I>(bias) : sum);
          if (tap < 8) continue;
          float* to = out[row] + column + 8 * vector;
          if (kAtEdge && column + 4 == width) {
            _mm_storeu_ps(to, _mm256_castps256_ps128(sum));
          } else {
            I::Store(to, sum);
          }
        }
      }
    }
  }

  // Rows of the border are one row of zeros, and rows behind the band go where nobody looks.
  [[gnu::flatten]] static void Run(Image input, Image output, Band rows, int pad_y, int pad_x,
                                   const float* weights, const float* bias, float* scratch) {
    const BlockedImage<4> in = input, out = output;
    const int in_width = in.row_stride(), width = out.row_stride(), pad = 4 * pad_x;
    const float* zeros = nullptr;
    V taps[9];
    for (int y = rows.first; y < rows.end; y += kRows) {
      const int64_t top = int64_t{y} * kStride - pad_y;
      if (!zeros && (top < 0 || top + kInRows > in.h)) {
        zeros = static_cast<float*>(std::memset(scratch, 0, in_width * sizeof(float)));
      }
#pragma GCC unroll 9
      for (int tap = 0; tap < 9; ++tap) taps[tap] = RepeatPixel<I>(weights + 4 * tap);
      const float* from[kInRows];
      float* to[kRows];
#pragma GCC unroll 8
      for (int i = 0; i < kInRows; ++i) {
        from[i] = uint64_t(top + i) < uint64_t(in.h) ? in.at(0, 0, top + i) : zeros;
        if (i < kRows) to[i] = i < rows.end - y ? out.at(0, 0, y + i) : scratch + in_width;
      }
      for (int64_t x = 0; x < width;) {
        const int64_t left = x * kStride - pad;
        if (left >= 0 && left + 16 * kStride + 8 <= in_width) {
          Patch<2, false>(from, left, in_width, to, x, width, taps, bias);
          x += 16;
        } else {
          Patch<1, true>(from, left, in_width, to, x, width, taps, bias);
          x += 8;
        }
      }
    }
  }
};

// TileFilter with a tile in each half of a vector. Neighbours in a strip are neighbours at every
// point, so only the picture's side takes halves. Every point needs room for one pixel more.
template <class I, int K>
struct TilePairs {
  using V = typename I::V;
  using Half = OnePixel<I>;
  using Single = TileFilter<Half, K>;
  using Image = const BlockedImage<4>&;
  static constexpr int M = Single::M, T = Single::T;

  struct Corner {
    int top, left;  // in the output
  };
  struct Source {
    const float* data;
    int64_t row_stride;
  };

  // work(first tile of the strip, its corner, the second's). An odd last tile is both.
  template <class Work>
  ZEM_ALWAYS_INLINE static void ForPairs(const TileStrip& strip, Work work) {
    Corner first = {};
    Single::ForTiles(strip, [&](int tile, int top, int left) {
      if (tile % 2 == 0) first = {top, left};
      if (tile % 2 == 1 || tile + 1 == strip.tiles.size()) work(tile & ~1, first, {top, left});
    });
  }

  ZEM_ALWAYS_INLINE static Source Open(Image in, int block, int top, int left, float* copy) {
    if (top >= 0 && left >= 0 && top + T <= in.h && left + T <= in.w) {
      return {in.at(0, block, top, left), in.row_stride()};
    }
    for (int y = 0; y < T; ++y) {
      const bool inside = unsigned(top + y) < unsigned(in.h);
#pragma GCC unroll 4
      for (int x = 0; x < T; x += 2) {
        I::Store(copy + 4 * (y * T + x),
                 inside ? I::LoadWithin(in.at(0, block, top + y), 4 * (left + x), 4 * in.w) : V{});
      }
    }
    return {copy, 4 * T};
  }

  [[gnu::noinline]] static void IntoTwo(Source a, Source b, float* to, int64_t point_stride) {
    V half[T][T];
#pragma GCC unroll 8
    for (int y = 0; y < T; ++y, a.data += a.row_stride, b.data += b.row_stride) {
#pragma GCC unroll 8
      for (int x = 0; x < T; ++x) half[y][x] = LoadPixels<I>(a.data + 4 * x, b.data + 4 * x);
      IntoTile<I>(half[y]);
    }
    TileFilter<I, K>::IntoColumns(half, to, point_stride);
  }

  [[gnu::flatten]] static void Into(Image image, const TileStrip& tile_strip) {
    const BlockedImage<4> in = image;
    const TileStrip strip = tile_strip;
    for (int block = 0; block < in.blocks(); ++block) {
      float* to = strip.points + int64_t{block} * strip.tiles.size() * 4;
      ForPairs(strip, [&](int tile, Corner a, Corner b) {
        alignas(64) float copies[2][T * T * 4];
        IntoTwo(Open(in, block, a.top - strip.pad_y, a.left - strip.pad_x, copies[0]),
                Open(in, block, b.top - strip.pad_y, b.left - strip.pad_x, copies[1]),
                to + 4 * tile, strip.point_stride);
      });
    }
  }

  [[gnu::flatten]] static void OutOf(const TileStrip& tile_strip, const float* biases,
                                     const Activation& activation, Image image) {
    const BlockedImage<4> out = image;
    const TileStrip strip = tile_strip;
    for (int block = 0; block < out.blocks(); ++block) {
      const float* points = strip.points + int64_t{block} * strip.tiles.size() * 4;
      const V bias = RepeatPixel<I>(biases + block * 4);
      const typename Half::Ints used = UsedLanes<Half>(out.c, block);
      WithEpilogue<Half>(activation, out.c, block, [&](auto formula) {
        ForPairs(strip, [&](int tile, Corner a, Corner b) {
          V half[T][M];
          TileFilter<I, K>::OutOfColumns(points + 4 * tile, strip.point_stride, half);
          for (int y = 0; y < M; ++y) {
            V row[T], pixels[M];
#pragma GCC unroll 8
            for (int x = 0; x < T; ++x) row[x] = half[x][y];
            OutOfTile<I, M>(row, pixels);
            const auto store = [&]<int kHalf>(Corner at) {
              if (at.top + y >= out.h) return;
              float* to = out.at(0, block, at.top + y, at.left);
#pragma GCC unroll 4
              for (int x = 0; x < M; ++x) {
                const __m128 pixel = _mm256_extractf128_ps(pixels[x] + bias, kHalf);
                if (at.left + x < out.w) StoreUsed<Half>(to + 4 * x, formula(pixel), used);
              }
            };
            store.template operator()<0>(a);
            if (tile + 1 < strip.tiles.size()) store.template operator()<1>(b);
          }
        });
      });
    }
  }

  static constexpr BlockedKernels<4>::Tiles kKernels = {T, Single::Weights, Into, OutOf};
};

template <class I>
constexpr PixelPairKernels kPixelPairKernels = {
    {DepthwisePairs<I, 1>::Run, DepthwisePairs<I, 2>::Run}};

template <class I>
constexpr BlockedKernels<4> WithPixelPairs() {
  BlockedKernels<4> kernels = kBlockedKernels<Vector4<false>>;
  kernels.softmax = Images<OnePixel<I>, I>::Softmax;
  kernels.bilinear = Images<OnePixel<I>, I>::Bilinear;
  kernels.tiles3x3 = TilePairs<I, 3>::kKernels;
  kernels.tiles5x5 = TilePairs<I, 5>::kKernels;
  return kernels;
}

}  // namespace
}  // namespace zem
