/*
 * Spreads four input channels over one output channel of twice the width and height. Of each four,
 * the first two planes alternate along the even output rows and the other two along the odd ones.
 */
#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/pixel_shuffle.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/vector8.h"

namespace zem {
namespace {

ZEM_ALWAYS_INLINE void Interleave(const float* even, const float* odd, int width, float* out) {
  using I = Vector8<false>;
  for (int64_t x = 0; x < width; x += 8) {
    const __m256 a = I::Load(even + x), b = I::Load(odd + x);
    const __m256 low = I::UnpackLow(a, b), high = I::UnpackHigh(a, b);
    I::Store(out + 2 * x, I::LowQuarters(low, high));
    // The store above already holds the outputs of four input columns. For a width of 10 and x = 8
    // the count here is -2: two columns make four outputs, which that store covers.
    I::StoreFirst(out + 2 * x + 8, I::HighQuarters(low, high), width - x - 4);
  }
}

}  // namespace

void PixelShuffle2AVX(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows) {
  const int64_t plane = in.plane_stride, in_row = in.row_stride, out_row = out.row_stride;
  const int width = in.w;
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch) {
      const float* from = in.row(b, 4 * ch, rows.first);
      float* to = out.row(b, ch, 2 * rows.first);
      for (int y = 0; y < rows.size(); ++y, from += in_row, to += 2 * out_row) {
        Interleave(from, from + plane, width, to);
        Interleave(from + 2 * plane, from + 3 * plane, width, to + out_row);
      }
    }
  }
}

}  // namespace zem
