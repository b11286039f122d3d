#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/sampling.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/vector8.h"

namespace zem {
namespace {

template <class T>
struct Sampling {
  using V = typename T::V;
  using View = SamplingKernels::View;

  ZEM_ALWAYS_INLINE static V Blend(V first, V second, V part) {
    return T::MulAdd(part, second, T::Mul(T::Sub(T::Set(1), part), first));
  }

  // The permutation looks only at the low three bits of an index, so bit 3 is shifted into the
  // sign, which the blend goes by. Index 11 picks lane 3 of both registers and then takes the one
  // from `high`, which is float 11.
  ZEM_ALWAYS_INLINE static V OfSixteen(V low, V high, __m256i at) {
    return _mm256_blendv_ps(_mm256_permutevar8x32_ps(low, at), _mm256_permutevar8x32_ps(high, at),
                            _mm256_castsi256_ps(_mm256_slli_epi32(at, 28)));
  }

  // Permutations are twice as fast as gathers, where they reach.
  static void Widen(const float* source, const BilinearColumns* eight, int width, float* row) {
    for (int64_t x = 0; x < width; x += 8, ++eight) {
      const float* from = source + eight->start;
      const __m256i first = _mm256_load_si256(reinterpret_cast<const __m256i*>(eight->first));
      const __m256i second = _mm256_load_si256(reinterpret_cast<const __m256i*>(eight->second));
      V left, right;
      // Places never fall from lane to lane, so the last lane tells how far all eight reach. Below
      // 8 one register covers them, below 16 two do, and only a wider spread needs gathers.
      if (eight->second[7] < 8) {
        left = _mm256_permutevar8x32_ps(T::Load(from), first);
        right = _mm256_permutevar8x32_ps(T::Load(from), second);
      } else if (eight->second[7] < 16) {
        left = OfSixteen(T::Load(from), T::Load(from + 8), first);
        right = OfSixteen(T::Load(from), T::Load(from + 8), second);
      } else {
        left = _mm256_i32gather_ps(from, first, 4);
        right = _mm256_i32gather_ps(from, second, 4);
      }
      T::Store(row + x, Blend(left, right, T::Load(eight->part)));
    }
  }

  static void Bilinear(View in, View out, Band rows, const BilinearColumns* columns,
                       const BilinearRow* places, float* scratch) {
    const int width = out.w;
    for (int b = 0; b < out.n; ++b) {
      for (int ch = 0; ch < out.c; ++ch) {
        // Starts afresh for each plane, where the same row number means other data. When rows 3
        // and 4 are followed by 4 and 5, row 4 stays in slot 0 and only row 5 is widened, over row
        // 3 in slot 1.
        int held[2] = {-1, -1};  // neighbouring input rows never share a slot
        const auto widened = [&](int y) {
          float* row = scratch + (y & 1) * out.row_stride;
          if (held[y & 1] != y) Widen(in.row(b, ch, y), columns, width, row);
          held[y & 1] = y;
          return row;
        };
        for (int y = rows.first; y < rows.end; ++y) {
          const float* upper = widened(places[y].first);
          const float* lower = widened(places[y].second);
          const V part = T::Set(places[y].part);
          float* row = out.row(b, ch, y);
          for (int64_t x = 0; x < width; x += 8) {
            T::Store(row + x, Blend(T::Load(upper + x), T::Load(lower + x), part));
          }
        }
      }
    }
  }

  using Ints = typename T::Ints;

  // The two neighbours of eight places along an axis. One outside the picture weighs nothing.
  struct Neighbours {
    Ints first;
    V weight[2];
  };
  ZEM_ALWAYS_INLINE static Neighbours NeighboursOf(V value, int size, Ints wanted) {
    const V zero = T::Set(0), end = T::Set(size);
    // Maps -1 and 1 to the outer edges of the picture: for a size of 4, -1 gives -0.5, 0 gives 1.5
    // and 1 gives 3.5.
    const V place = ((value + 1) * end - 1) * 0.5f;
    const Ints near = wanted & (place > -1) & (place < end);
    // A NaN fails the comparisons as well. It and places too far out become 0 before the
    // conversion to integers, which keeps their offsets small.
    const V at = near ? place : zero;
    const V whole = _mm256_floor_ps(at);
    const Ints first = T::RoundToInts(whole);
    // At -0.5 `first` is -1, so the first neighbour weighs 0 and the second 0.5. At 3.5 of a size
    // of 4 it is the second that weighs 0.
    return {first,
            {near & (first >= 0) ? 1 - (at - whole) : zero,
             near & (first < size - 1) ? at - whole : zero}};
  }

  // Never fused, and summed in the plain layer's order: its bits.
  static void Grid(View image, View grid, View out, Band rows) {
    constexpr int kMost = 8;  // vectors of places worked out at a time, for all channels
    const V zero = T::Set(0);
    const int stride = static_cast<int>(image.row_stride);
    V weights[kMost][4];
    Ints offsets[kMost];
    for (int b = 0; b < out.n; ++b) {
      for (int y = rows.first; y < rows.end; ++y) {
        // Rows below the grid get a width of 0, so the grid isn't loaded for them.
        const int width = y < grid.h ? grid.w : 0;
        for (int first = 0; first < out.w; first += 8 * kMost) {
          // 100 columns take two rounds, one of eight vectors and one of five.
          int count = 0;
          for (int x = first; count < kMost && x < out.w; ++count, x += 8) {
            const Ints wanted = Ints(T::Within(x, width));
            const Neighbours across =
                NeighboursOf(x < width ? T::Load(grid.row(b, 0, y) + x) : zero, image.w, wanted);
            const Neighbours down =
                NeighboursOf(x < width ? T::Load(grid.row(b, 1, y) + x) : zero, image.h, wanted);
            offsets[count] = down.first * stride + across.first;
            // i % 2 chooses between left and right, i / 2 between upper and lower. The gathers
            // below must count the same way.
            for (int i = 0; i < 4; ++i)
              weights[count][i] = across.weight[i % 2] * down.weight[i / 2];
          }
          for (int ch = 0; ch < out.c; ++ch) {
            const float* plane = image.plane(b, ch);
            float* row = out.row(b, ch, y) + first;
            for (int k = 0; k < count; ++k) {
              V sum = zero;
#pragma GCC unroll 4
              for (int i = 0; i < 4; ++i) {
                const V weight = weights[k][i];
                // Where a neighbour doesn't exist, the offset may lie outside the plane. Its
                // weight is 0, so the mask keeps the gather from reading there and the lane adds
                // 0.
                const Ints at = offsets[k] + (i / 2 * stride + i % 2);
                sum +=
                    weight * _mm256_mask_i32gather_ps(zero, plane, __m256i(at), V(weight != 0), 4);
              }
              T::Store(row + 8 * k, sum);
            }
          }
        }
      }
    }
  }

  static constexpr SamplingKernels kKernels = {Bilinear, Grid};
};

}  // namespace

constinit const SamplingKernels SamplingKernels::kAvx = Sampling<Vector8<false>>::kKernels;
constinit const SamplingKernels SamplingKernels::kFma = Sampling<Vector8<true>>::kKernels;

}  // namespace zem
