#include "layers/avx/kernels/products.h"
#include "layers/avx/kernels/tile_transforms.h"

// 3x3 layers of few input channels: the tile filter down the columns only, four output rows from
// six input rows. Each column of a kernel then takes 1.5 products instead of 3, and nothing is
// turned.
namespace zem {
namespace {

constexpr int kDeep = 6, kHigh = 4;  // input rows, output rows

inline int64_t ColumnPitch(const ConvJob& j) { return (j.out.w + 2 + 63) / 16 * 16; }

template <class I>
int64_t ColumnScratch(const ConvJob& j) {
  return kDeep * (j.in.c * ColumnPitch(j) + I::kOutputs * kPanel<I>);
}

template <class I>
void PackColumns(const float* weights, int outputs, int inputs, float* packed) {
  const int64_t matrix = PackedSize(outputs, inputs * 3);
  for (int o = 0; o < outputs; ++o) {
    for (int i = 0; i < inputs * 3; ++i) {
      const float* kernel = weights + (int64_t{o} * inputs + i / 3) * 9 + i % 3;
      float* to = packed + WeightPlace<I>(o, i, outputs, inputs * 3);
      for (int p = 0; p < kDeep; ++p)
        to[p * matrix] = static_cast<float>(KernelAt<kDeep, 3>(p, kernel, 3));
    }
  }
}

// The six rows that outputs from row y on read of one channel, transformed.
template <class I>
void ColumnsInto(const ConvJob& j, int channel, int y, int64_t apart, float* to) {
  const float* rows[kDeep];
  for (int i = 0; i < kDeep; ++i) {
    const int from = y + i - j.pad_y;
    rows[i] = from >= 0 && from < j.in.h ? j.in.row(0, channel, from) : nullptr;
  }
  for (int x = 0; x < j.out.w + 2; x += I::kLanes) {
    const int from = x - j.pad_x;
    const bool inside = from >= 0 && from + I::kLanes <= j.in.w;
    typename I::V v[kDeep];
#pragma GCC unroll 6
    for (int i = 0; i < kDeep; ++i) {
      v[i] = !rows[i] ? I::Set(0)
             : inside ? I::Load(rows[i] + from)
                      : I::LoadWithin(rows[i], from, j.in.w);
    }
    IntoTile<I>(v);
#pragma GCC unroll 6
    for (int i = 0; i < kDeep; ++i) I::Store(to + i * apart + x, v[i]);
  }
}

// Up to four rows of one output channel, from column x on.
template <class I>
void ColumnsOutOf(const ConvJob& j, int channel, int y, int x, const float* products) {
  const typename I::V bias = I::Set(j.bias[channel]);
  const int64_t pitch = j.out.row_stride;
  float* out = j.out.row(0, channel, y) + x;
  for (int64_t v = 0; v < Min(kPanel<I>, pitch - x); v += I::kLanes) {
    typename I::V points[kDeep], rows[kHigh];
#pragma GCC unroll 6
    for (int p = 0; p < kDeep; ++p) points[p] = I::Load(products + p * I::kOutputs * kPanel<I> + v);
    OutOfTile<I>(points, rows);
#pragma GCC unroll 4
    for (int i = 0; i < kHigh; ++i) rows[i] = I::Add(rows[i], bias);
    ApplyToChannel<I>(j.last, channel, rows, [=, &j](int i) {
      if (y + i >= j.out.h) return I::Set(0);
      return I::Load(Beside(j.last, out) + i * pitch + v, pitch - x - v);
    });
#pragma GCC unroll 4
    for (int i = 0; i < kHigh; ++i) {
      if (y + i < j.out.h) I::StoreFirst(out + i * pitch + v, rows[i], pitch - x - v);
    }
  }
}

template <class I>
void Columns(const ConvJob& j, float* scratch) {
  const int64_t pitch = ColumnPitch(j), apart = j.in.c * pitch;
  const int products = j.in.c * 3;
  const int64_t matrix = PackedSize(j.out.c, products);
  float* made = scratch + kDeep * apart;
  int64_t places[3 * kLeastTileInputs];
  for (int i = 0; i < products; ++i) places[i] = i / 3 * pitch + i % 3;
  for (int y = 0; y < j.out.h; y += kHigh) {
    for (int c = 0; c < j.in.c; ++c) ColumnsInto<I>(j, c, j.first + y, apart, scratch + c * pitch);
    for (int x = 0; x < j.out.row_stride; x += kPanel<I>) {
      for (int o = 0; o < j.out.c; o += I::kOutputs) {
        for (int p = 0; p < kDeep; ++p) {
          RawBlock<I>(BlockWidth<I>(j.out.c, o), I::kVectors, products,
                      j.weights + p * matrix + int64_t{o} * products,
                      Taps{scratch + p * apart + x, places}, made + p * I::kOutputs * kPanel<I>);
        }
        const int outputs = static_cast<int>(Min(I::kOutputs, j.out.c - o));
        for (int k = 0; k < outputs; ++k) ColumnsOutOf<I>(j, o + k, y, x, made + k * kPanel<I>);
      }
    }
  }
}

}  // namespace
}  // namespace zem
