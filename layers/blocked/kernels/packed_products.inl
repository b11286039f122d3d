#include "layers/blocked/kernels/c4_vectors.h"

// Products of a packed tile, whose rows are channels, with packed weights. Sums begin at 0 and take
// the rows in order.
namespace zem {
namespace {

template <class I>
ZEM_ALWAYS_INLINE typename I::V BiasAndLimits(typename I::V x, const float* post, const float* bias,
                                              size_t block) {
  if (bias) x += RepeatPixel<I>(bias + 4 * block);
  return I::Min(I::Max(x, I::Set(post[2])), I::Set(post[3]));
}

template <class I>
[[gnu::flatten]] void PostClamp(float* c, size_t e, const size_t* parameter, const float* post,
                                const float* bias) {
  for (size_t y = 0; post && 4 * y < parameter[kOutputs]; ++y, c += parameter[kCStride] / 4) {
    ForPixels<I>(e, [=]<class J>(J, size_t at) {
      J::Store(c + at, BiasAndLimits<J>(J::Load(c + at), post, bias, y));
    });
  }
}

template <class I>
struct PackedProducts {
  using V = typename I::V;
  // Three vectors for each of a block's channels: 12 of the 16 registers.
  static constexpr int L = I::kLanes, kTile = 3 * L;

  // L pixels of one block become `rows` rows.
  ZEM_ALWAYS_INLINE static void PackVector(float* to, size_t width, const float* from, int rows) {
    V v[4];
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) v[i] = LoadPixels<I>(from + 4 * i, from + 4 * i + 16);
    Transpose4<I>(v);
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
      if (i < rows) I::Store(to + i * width, v[i]);
    }
  }

  ZEM_ALWAYS_INLINE static void PackTile(float* to, const float* from, size_t width, size_t l,
                                         size_t plane) {
    for (size_t k = 0; k < l; k += 4, to += 4 * width, from += 4 * plane) {
      const int rows = l - k < 4 ? l - k : 4;
      size_t p = 0;
#pragma GCC unroll 3
      for (; p + L <= width; p += L) PackVector(to + p, width, from + 4 * p, rows);
      for (; p < width; ++p) {
        for (int i = 0; i < rows; ++i) to[i * width + p] = from[4 * p + i];
      }
    }
  }

  static void PackA(float* to, const float* from, size_t e, size_t l, size_t plane) {
    for (; e >= kTile; e -= kTile, to += kTile * l, from += 4 * kTile) {
      PackTile(to, from, kTile, l, plane);
    }
    if (e > 0) PackTile(to, from, e, l, plane);
  }

  // Pixels in the lanes, weights broadcast. Bias and limits come before the store.
  template <int kVectors>
  ZEM_ALWAYS_INLINE static void Wide(float* c, const float* a, size_t a_row, const float* b,
                                     const size_t* parameter, const float* post,
                                     const float* bias) {
    const size_t l = parameter[kDepth], blocks = (parameter[kOutputs] + 3) / 4;
    const size_t c_block = parameter[kCStride] / 4, b_gap = parameter[kBExtra] / 4;
    for (size_t y = 0; y < blocks; ++y, c += c_block, b += b_gap) {
      V sums[kVectors][4] = {};
      const float* row = a;
#pragma GCC unroll 2
      for (const float* end = b + 4 * l; b != end; b += 4, row += a_row) {
        V x[kVectors];
#pragma GCC unroll 3
        for (int v = 0; v < kVectors; ++v) x[v] = I::Load(row + v * L);
#pragma GCC unroll 4
        for (int j = 0; j < 4; ++j) {
          const V weight = I::Set(b[j]);
#pragma GCC unroll 3
          for (int v = 0; v < kVectors; ++v) sums[v][j] = I::MulAdd(x[v], weight, sums[v][j]);
        }
      }
#pragma GCC unroll 3
      for (int v = 0; v < kVectors; ++v) {
        Transpose4<I>(sums[v]);
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) {
          if (post) sums[v][i] = BiasAndLimits<I>(sums[v][i], post, bias, y);
        }
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) {
          float* pixel = c + 4 * (v * L + i);
          StorePixels<I>(pixel, pixel + 16, sums[v][i]);
        }
      }
    }
  }

  // Blocks in the lanes, pixels broadcast. With 4 chains, row k goes to chain k mod 4.
  template <class J, int kVectors, int kColumns, int kChains>
  ZEM_ALWAYS_INLINE static void NarrowBlocks(float* c, size_t c_block, const float* a, size_t a_row,
                                             const float* b, size_t b_block, size_t l) {
    constexpr int kBlocks = J::kLanes / 4;
    typename J::V sums[kChains][kVectors][kColumns] = {};
    const auto add_row = [&](size_t k, int chain) {
#pragma GCC unroll 4
      for (int v = 0; v < kVectors; ++v) {
        const float* row = b + v * kBlocks * b_block + 4 * k;
        const auto weights = LoadPixels<J>(row, row + (kBlocks - 1) * b_block);
#pragma GCC unroll 5
        for (int p = 0; p < kColumns; ++p) {
          sums[chain][v][p] = J::MulAdd(J::Set(a[k * a_row + p]), weights, sums[chain][v][p]);
        }
      }
    };
    size_t k = 0;
    if constexpr (kChains == 4) {
      for (; k + 4 <= l; k += 4) {
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) add_row(k + i, i);
      }
#pragma GCC unroll 4
      for (int v = 0; v < kVectors; ++v) {
        sums[0][v][0] = (sums[3][v][0] + sums[1][v][0]) + (sums[2][v][0] + sums[0][v][0]);
      }
    }
    for (; k < l; ++k) add_row(k, 0);
#pragma GCC unroll 4
    for (int v = 0; v < kVectors; ++v) {
#pragma GCC unroll 5
      for (int p = 0; p < kColumns; ++p) {
        float* pixel = c + v * kBlocks * c_block + 4 * p;
        StorePixels<J>(pixel, pixel + (kBlocks - 1) * c_block, sums[0][v][p]);
      }
    }
  }

  template <int kColumns>
  [[gnu::flatten]] static void Narrow(float* c, const float* a, const float* b,
                                      const size_t* parameter) {
    constexpr int kChains = L == 8 && kColumns == 1 ? 4 : 1;
    const size_t l = parameter[kDepth], blocks = (parameter[kOutputs] + 3) / 4;
    const size_t a_row = parameter[kAStride] / 4, c_block = parameter[kCStride] / 4;
    const size_t b_block = 4 * l + parameter[kBExtra] / 4;
    size_t y = 0;
    for (; y + 4 <= blocks; y += 4) {
      NarrowBlocks<I, 16 / L, kColumns, kChains>(c + y * c_block, c_block, a, a_row,
                                                 b + y * b_block, b_block, l);
    }
    for (; y < blocks; ++y) {
      NarrowBlocks<OnePixel<I>, 1, kColumns, kChains>(c + y * c_block, c_block, a, a_row,
                                                      b + y * b_block, b_block, l);
    }
  }

  static void Whole(float* c, const float* a, const float* b, const size_t* parameter, float*,
                    const float* post, const float* bias) {
    Wide<3>(c, a, kTile, b, parameter, post, bias);
  }

  static void Tail(float* c, const float* a, const float* b, size_t width, const size_t* parameter,
                   float*, const float* post, const float* bias) {
    const size_t a_row = parameter[kAStride] / 4;
    size_t p = 0;
    if (width >= 2 * L) {
      Wide<2>(c, a, a_row, b, parameter, post, bias);
      p += 2 * L;
    }
    if (width - p >= L) {
      Wide<1>(c + 4 * p, a + p, a_row, b, parameter, post, bias);
      p += L;
    }
    const size_t clamped = p;
    while (p < width) {
      if constexpr (L == 4) {
        Narrow<1>(c + 4 * p, a + p, b, parameter);
        ++p;
      } else {
        static constexpr decltype(&Narrow<1>) kByColumns[] = {Narrow<1>, Narrow<2>, Narrow<3>,
                                                              Narrow<4>, Narrow<5>};
        const size_t columns = width - p < 5 ? width - p : 5;
        kByColumns[columns - 1](c + 4 * p, a + p, b, parameter);
        p += columns;
      }
    }
    PostClamp<I>(c + 4 * clamped, width - clamped, parameter, post, bias);
  }
};

}  // namespace
}  // namespace zem
