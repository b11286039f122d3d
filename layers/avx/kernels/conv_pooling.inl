#include "layers/avx/kernels/vector8.h"

// Maxima of 2x2 windows at stride 2, in the plain layer's order: a NaN never wins. A window that
// reaches over the edge finds the last column or row twice, which leaves its maximum as it is.
namespace zem {
namespace {

template <class I, bool kEdge>
ZEM_ALWAYS_INLINE typename I::V MaxOfPairs(const float* row, int x, int width, typename I::V most) {
  const auto load = [&](int at) {
    return kEdge ? I::LoadWithin(row, at, width, I::Set(row[width - 1])) : I::Load(row + at);
  };
  const typename I::V a = load(x), b = load(x + I::kLanes);
  return I::Max(I::Odd(a, b), I::Max(I::Even(a, b), most));
}

template <class I, bool kEdge>
ZEM_ALWAYS_INLINE typename I::V MaxOfSquares(const float* top, int64_t pitch, int x, int width) {
  const typename I::V above = MaxOfPairs<I, kEdge>(top, 2 * x, width, I::Set(-__FLT_MAX__));
  return MaxOfPairs<I, kEdge>(top + pitch, 2 * x, width, above);
}

template <class I>
void Halve(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
  const int64_t room = out.row_stride;
  const int width = in.w;
  for (int c = 0; c < out.c; ++c) {
    for (int y = 0; y < out.h; ++y) {
      const float* top = in.row(0, c, 2 * y);
      const int64_t pitch = 2 * y + 1 < in.h ? in.row_stride : 0;
      float* to = out.row(0, c, y);
      int x = 0;
      for (; x + I::kLanes <= width / 2; x += I::kLanes)
        I::Store(to + x, MaxOfSquares<I, false>(top, pitch, x, width));
      for (; x < room; x += I::kLanes)
        I::Store(to + x, MaxOfSquares<I, true>(top, pitch, x, width), room - x);
    }
  }
}

}  // namespace
}  // namespace zem
