#include "layers/avx/kernels/products.h"

// 1x1 layers. Rows follow each other, padding and all, so they are one long row.
namespace zem {
namespace {

template <class I>
void Points(const ConvJob& j, bool in_cache, float* scratch) {
  const int64_t columns = j.out.h * j.out.row_stride;
  const float* from = j.in.data + j.first * j.in.row_stride;
  int64_t width = kPanel<I>;
  for (int64_t t = 0; t < columns; t += width) {
    // Two vectors twice, and not three and one: a single one waits for the weights.
    constexpr int64_t kTwo = 2 * I::kLanes;
    if (columns - t > kPanel<I> && columns - t <= 2 * kTwo) width = kTwo;
    Panel in{from + t, j.in.plane_stride};
    if (!in_cache) {
      // Every block of outputs reads these columns, and planes of some sizes evict each other.
      for (int c = 0; c < j.in.c; ++c) {
        for (int v = 0; v < width && t + v < columns; v += I::kLanes) {
          __builtin_prefetch(in[c] + kPanel<I> + v);  // the next ones come meanwhile
          I::Store(scratch + c * kPanel<I> + v, I::Load(in[c] + v, columns - t - v));
        }
      }
      in = {scratch, kPanel<I>};
    }
    for (int o = 0; o < j.out.c; o += I::kOutputs) {
      Block<I>(BlockWidth<I>(j.out.c, o), j.in.c, j.weights + int64_t{o} * j.in.c, in,
               {j.out.plane(0, o) + t, j.out.plane_stride, Min(columns - t, width), j.out.c - o,
                j.bias, &j.last, o});
    }
  }
}

}  // namespace
}  // namespace zem
