/*
 * Multiplies and sums in the innermost loops of an einsum. Products multiplies element by element,
 * Dots sums along the terms of each result, and Matrices computes up to 16 results side by side
 * from a turned panel of `b`, handing small cases to Dots. The callers' arrays have no padding, so
 * each of them treats the remainder apart: by an overlapping vector, by partial loads or by masked
 * stores.
 */
#include "layers/avx/kernels/einsum.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/vector8.h"

namespace zem {
namespace {

template <bool kMoves>
void Products(const float* a, const float* b, int64_t count, int64_t, float* out) {
  using I = Vector8<false>;
  const __m256 still = I::Set(*a);
  const auto multiply = [=](int64_t x) {
    I::Store(out + x, (kMoves ? I::Load(a + x) : still) * I::Load(b + x));
  };
  // The last vector ends at `count` and may overlap the one before: 20 results are written from 0,
  // 8 and 12. Fewer than 8 would begin in front of the arrays, and with `out` on top of an input
  // the overlap would be multiplied twice.
  for (int64_t x = 0; x + 8 < count; x += 8) multiply(x);
  multiply(count - 8);
}

// Sums with their terms in the lanes.
template <class I>
struct Dots {
  template <bool kMoves>
  static void Run(const float* a, const float* b, int64_t count, int64_t terms, float* out) {
    const int64_t a_step = kMoves ? terms : 0;
    int64_t x = 0;
    for (; x + 4 <= count; x += 4) {
      _mm_storeu_ps(out + x, Sums<4>(a + x * a_step, a_step, b + x * terms, terms));
    }
    for (; x < count; ++x) out[x] = Sums<1>(a + x * a_step, a_step, b + x * terms, terms)[0];
  }

  // Four sums don't wait for each other, and share the additions of their lanes.
  template <int kSums>
  ZEM_ALWAYS_INLINE static __m128 Sums(const float* a, int64_t a_step, const float* b,
                                       int64_t terms) {
    __m256 sums[4] = {};
    const auto add = [&](int64_t t, auto load) {
#pragma GCC unroll 4
      for (int i = 0; i < kSums; ++i) {
        sums[i] = I::MulAdd(load(a + i * a_step + t), load(b + i * terms + t), sums[i]);
      }
    };
    int64_t t = 0;
    for (; t + 8 <= terms; t += 8) add(t, [=](const float* p) { return I::Load(p); });
    if (t < terms) add(t, [=](const float* p) { return I::LoadWithin(p, 0, terms % 8); });
    // Two rounds of horizontal additions leave in lane i of each half the sum of four lanes of
    // sums[i]; adding the halves completes it. With one sum the others are zeros, and lane 0 has
    // the result.
    const __m256 halves =
        _mm256_hadd_ps(_mm256_hadd_ps(sums[0], sums[1]), _mm256_hadd_ps(sums[2], sums[3]));
    return _mm256_castps256_ps128(halves) + _mm256_extractf128_ps(halves, 1);
  }
};

// Sums with their results in the lanes: 16 rows of `b` are turned into a panel, which all rows of
// `a` then use.
template <class I>
struct Matrices {
  static constexpr int kTerms = 256;    // in a panel, which stays in the first cache
  static constexpr int kLeastRows = 4;  // that pay for the turning

  struct Panel {
    alignas(32) float terms[kTerms][16];
    int depth;     // of terms in use
    int width;     // of results
    bool goes_on;  // from sums that stand in their places already
  };

  static void Run(const float* a, int64_t rows, int64_t a_step, const float* b, int64_t count,
                  int64_t terms, float* out) {
    // Without terms the loops below would store nothing, whereas Dots writes the zeros that empty
    // sums have.
    if (rows < kLeastRows || count < 4 || terms == 0) {
      for (int64_t y = 0; y < rows; ++y)
        Dots<I>::template Run<false>(a + y * a_step, b, count, terms, out + y * count);
      return;
    }
    Panel panel;
    for (int64_t x = 0; x < count; x += 16) {
      for (int64_t t = 0; t < terms; t += kTerms) {
        panel.depth = terms - t < kTerms ? terms - t : kTerms;
        panel.width = count - x < 16 ? count - x : 16;
        // The first panel stores its sums and later ones add to them, so `out` needs no clearing:
        // 600 terms take panels of 256, 256 and 88.
        panel.goes_on = t > 0;
        Turn(b + x * terms + t, terms, panel);
        int64_t y = 0;
        for (; y + 4 <= rows; y += 4)
          Add<4>(a + y * a_step + t, a_step, panel, out + y * count + x, count);
        for (; y < rows; ++y) Add<1>(a + y * a_step + t, a_step, panel, out + y * count + x, count);
      }
    }
  }

  // Spare lanes repeat the last row.
  static void Turn(const float* b, int64_t b_step, Panel& panel) {
    const int depth = panel.depth;
    for (int lane = 0; lane < 16; lane += 4) {
      // Repeating a real row keeps the reads within `b`; Add never stores what these lanes yield.
      // At a width of 5, lanes 5 to 15 hold row 4.
      const auto row = [&](int i) { return b + (i < panel.width ? i : panel.width - 1) * b_step; };
      const float* rows[4] = {row(lane), row(lane + 1), row(lane + 2), row(lane + 3)};
      int t = 0;
      for (; t + 4 <= depth; t += 4) {
        __m128 v[4];
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) v[i] = _mm_loadu_ps(rows[i] + t);
        _MM_TRANSPOSE4_PS(v[0], v[1], v[2], v[3]);
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) _mm_store_ps(panel.terms[t + i] + lane, v[i]);
      }
      for (; t < depth; ++t) {
        _mm_store_ps(panel.terms[t] + lane,
                     _mm_setr_ps(rows[0][t], rows[1][t], rows[2][t], rows[3][t]));
      }
    }
  }

  template <int kRows>
  ZEM_ALWAYS_INLINE static void Add(const float* a, int64_t a_step, const Panel& panel, float* out,
                                    int64_t out_step) {
    // Two vectors for each row: sum i belongs to row i / 2, and i % 2 tells results 0 to 7 from 8
    // to 15.
    __m256 sums[2 * kRows] = {};
    for (int t = 0; t < panel.depth; ++t) {
#pragma GCC unroll 8
      for (int i = 0; i < 2 * kRows; ++i) {
        sums[i] =
            I::MulAdd(I::Set(a[i / 2 * a_step + t]), I::Load(panel.terms[t] + i % 2 * 8), sums[i]);
      }
    }
    const int width = panel.width;
    const bool goes_on = panel.goes_on;
#pragma GCC unroll 8
    for (int i = 0; i < 2 * kRows; ++i) {
      float* row = out + i / 2 * out_step;
      const int x = i % 2 * 8;
      if (x >= width) continue;
      const __m256 sum = goes_on ? sums[i] + I::LoadWithin(row, x, width) : sums[i];
      if (x + 8 <= width) {
        I::Store(row + x, sum);
      } else {
        // Floats behind the width belong to the next row or lie beyond `out`, so only the lanes
        // within are stored: 3 of them for the second half of 11 results.
        _mm256_maskstore_ps(row + x, I::Within(x, width), sum);
      }
    }
  }
};

template <class I>
constexpr EinsumKernels kKernels = {Products<false>, Products<true>, Dots<I>::template Run<true>,
                                    Matrices<I>::Run};

}  // namespace

constinit const EinsumKernels EinsumKernels::kAvx = kKernels<Vector8<false>>;
constinit const EinsumKernels EinsumKernels::kFma = kKernels<Vector8<true>>;

}  // namespace zem
