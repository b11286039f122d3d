#include "layers/avx/kernels/products.h"

// 1x1 layers. Rows follow each other, padding and all, so they are one long row.
namespace zem {
namespace {

// Four rows of up to 12 columns, each padded to 16, fill three vectors in place of four when they
// are moved together.
struct Twelves : Target {
  static constexpr int kRows = 4, kPitch = 16, kFloats = kRows * kPitch;

  // It pays from 32 channels on.
  static bool Fit(const ConvJob& j) {
    return j.out.row_stride == kPitch && j.out.w <= 12 && j.in.c >= 32 && j.out.c >= 32;
  }
};

template <class I, int O>
ZEM_ALWAYS_INLINE void Finish(const Twelves& to, typename I::V (&sums)[O][3]) {
#pragma GCC unroll 16
  for (int o = 0; o < O; ++o) {
    if (o >= to.outputs) return;
    float* out = to.data + o * to.plane;
    typename I::V rows[Twelves::kRows];
    I::PartTwelves(sums[o], rows);
    ApplyToChannel<I>(*to.last, to.channel + o, rows, [=, &to](int y) {
      return I::Load(Beside(*to.last, out) + y * Twelves::kPitch);
    });
#pragma GCC unroll 4
    for (int y = 0; y < Twelves::kRows; ++y) I::Store(out + y * Twelves::kPitch, rows[y]);
  }
}

// From column t of the long row on. An input in the cache is moved where it lies.
template <class I>
void PointsOfTwelves(const ConvJob& j, int64_t t, float* from, bool in_cache, float* scratch) {
  float* joined = in_cache ? from : scratch;
  const int64_t step = in_cache ? j.in.plane_stride : kPanel<I>;
  for (int c = 0; c < j.in.c; ++c, from += j.in.plane_stride) {
    typename I::V columns[3];
    I::JoinTwelves(from, columns);
    if (!in_cache) {
#pragma GCC unroll 4
      for (int y = 0; y < Twelves::kRows; ++y)
        __builtin_prefetch(from + Twelves::kFloats + y * Twelves::kPitch);
    }
#pragma GCC unroll 3
    for (int v = 0; v < 3; ++v) I::Store(joined + c * step + v * I::kLanes, columns[v]);
  }
  for (int o = 0; o < j.out.c; o += I::kOutputs) {
    const Target to = {
        j.out.plane(0, o) + t, j.out.plane_stride, kPanel<I>, j.out.c - o, j.bias, &j.last, o};
    BlockOf<I, 3>(BlockWidth<I>(j.out.c, o), j.in.c, j.weights + int64_t{o} * j.in.c,
                  Panel{joined, step}, Twelves{to});
  }
}

// Whether blocks of outputs read the input where it lies, and not a copy. Planes of some sizes
// evict each other from the cache, so that every block waits for them again. That takes longer than
// the copy if a layer has more outputs than inputs, and with 8 lanes from the third block on.
template <class I>
bool ReadsInPlace(const ConvJob& j) {
  return j.out.c <= (I::kLanes == 16 ? j.in.c : 2 * I::kOutputs);
}

template <class I>
void Points(const ConvJob& j, bool in_cache, float* scratch) {
  const int64_t columns = j.out.h * j.out.row_stride;
  float* from = j.in.data + j.first * j.in.row_stride;
  const bool in_place = in_cache || ReadsInPlace<I>(j);
  int64_t t = 0;
  if constexpr (I::kLanes == 16) {
    for (; Twelves::Fit(j) && columns - t >= Twelves::kFloats; t += Twelves::kFloats)
      PointsOfTwelves<I>(j, t, from + t, in_cache, scratch);
  }
  for (int64_t width = kPanel<I>; t < columns; t += width) {
    // Two vectors twice, and not three and one: a single one waits for the weights.
    constexpr int64_t kTwo = 2 * I::kLanes;
    if (columns - t > kPanel<I> && columns - t <= 2 * kTwo) width = kTwo;
    Panel in{from + t, j.in.plane_stride};
    // Columns that end in half a vector are copied: loads would pass the input's end.
    const bool whole = in_cache || columns - t >= width || columns % I::kLanes == 0;
    if (!in_place || !whole) {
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
