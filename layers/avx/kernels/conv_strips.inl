#pragma once

#include "layers/avx/kernels/products.h"

// Convolutions of any shape, over strips of rows that are packed with their border.
namespace zem {
namespace {

// A row of the border, of so many channels. Like PackRow it may write a vector past the end.
template <class I>
void PackZeros(const ConvJob& j, const StripLayout& l, int64_t columns, float* to,
               int channels = 1) {
  for (int run = 0; run < j.stride_w; ++run) {
    for (int64_t x = 0; x < columns; x += I::kLanes) {
      for (int c = 0; c < channels; ++c) I::Store(to + c * l.plane + run * l.run + x, I::Set(0));
    }
  }
}

// An input row to its runs, with the border beside it. S is the stride, if it is 1 or 2: dividing
// by another takes its time.
template <class I, int S>
void PackRowAt(const ConvJob& j, const StripLayout& l, const float* from, int columns, float* to,
               int channels) {
  const int width = j.in.w, pad = j.pad_x;
  const int stride = S ? S : j.stride_w, step = S ? I::kLanes : 1;
  const int64_t plane = j.in.plane_stride, run = l.run;
  for (int x = 0; x < columns; x += step) {
    const int at = x * stride - pad;
    for (int c = 0; c < channels; ++c) {
      const float* const row = from + c * plane;
      float* const packed = to + c * l.plane + x;
      if (S == 0) {
        for (int i = 0; i < stride; ++i)
          packed[i * run] = at + i >= 0 && at + i < width ? row[at + i] : 0;
        continue;
      }
      const typename I::V a = I::LoadWithin(row, at, width);
      if (S == 1) {
        I::Store(packed, a);
      } else {
        const typename I::V b = I::LoadWithin(row, at + I::kLanes, width);
        I::Store(packed, I::Even(a, b));
        I::Store(packed + run, I::Odd(a, b));
      }
    }
  }
}

template <class I>
void PackRow(const ConvJob& j, const StripLayout& l, const float* from, int64_t columns, float* to,
             int channels = 1) {
  if (j.stride_w == 1) return PackRowAt<I, 1>(j, l, from, columns, to, channels);
  if (j.stride_w == 2) return PackRowAt<I, 2>(j, l, from, columns, to, channels);
  PackRowAt<I, 0>(j, l, from, columns, to, channels);
}

// What the strip's outputs read of channels [first, first + count). They are packed row by row for
// so many `together`: short rows take less time than to look at each.
template <class I>
const float* StripInput(const ConvJob& j, const StripLayout& l, int first, int count,
                        float* scratch, int together = 1) {
  if (l.in_place) return j.in.row(0, first, j.first);
  const int64_t rows = (j.out.h - 1) * j.stride_h + (j.kernel_h - 1) * j.dilate_y + 1;
  const int64_t columns = j.out.w + (j.kernel_w - 1) * j.dilate_x / j.stride_w;
  for (int c = 0; c < count; c += together) {
    if (together == 1) FetchAhead(j, first + c, int64_t{j.first} * j.stride_h - j.pad_y, rows);
    for (int64_t phase = 0; phase < RowsRead(j); ++phase) {
      float* to = scratch + c * l.plane + phase * j.stride_w * l.run;
      for (int64_t r = phase; r < rows; r += j.stride_h, to += l.pitch) {
        const int64_t y = int64_t{j.first} * j.stride_h + r - j.pad_y;
        if (y >= 0 && y < j.in.h)
          PackRow<I>(j, l, j.in.row(0, first + c, y), columns, to, together);
        else
          PackZeros<I>(j, l, columns, to, together);
      }
    }
  }
  return scratch;
}

// A group of one output, as in depthwise layers: more columns keep the registers busy.
template <class I, class Source>
void SingleOutputRow(int taps, const float* w, Source in, Target to) {
  constexpr int kVectors = 8;
  for (; to.columns > 0; to.columns -= kVectors * I::kLanes) {
    WithConstant<kVectors>((to.columns + I::kLanes - 1) / I::kLanes,
                           [&](auto n) { Products<I, 1, n>(taps, w, in, to); });
    in = in.Behind(kVectors * I::kLanes);
    to.data += kVectors * I::kLanes;
  }
}

template <class I, class Source>
void DenseRow(int width, int taps, const float* w, Source in, Target to) {
  if (width == 1) return SingleOutputRow<I>(taps, w, in, to);
  for (; to.columns > 0; to.columns -= kPanel<I>) {
    Block<I>(width, taps, w, in, to);
    in = in.Behind(kPanel<I>);
    to.data += kPanel<I>;
  }
}

template <class I>
void Dense(const ConvJob& j, const StripLayout& l, float* scratch) {
  const int inputs = j.in.c / j.group, outputs = j.out.c / j.group;
  const bool short_rows = !l.flat && !l.in_place && j.out.row_stride == 8;
  const int rows = l.flat || short_rows ? 1 : j.out.h;
  const int64_t length = j.out.h / rows * j.out.row_stride;
  for (int g = j.groups.first; g < Min(j.group, j.groups.end); ++g) {
    const float* from = StripInput<I>(j, l, g * inputs, inputs, scratch);
    const float* weights = j.weights + g * PackedSize(outputs, l.taps);
    for (int o = j.outputs.first; o < Min(outputs, j.outputs.end); o += I::kOutputs) {
      const int channel = g * outputs + o, width = BlockWidth<I>(outputs, o);
      const float* w = weights + int64_t{o} * l.taps;
      for (int y = 0; y < rows; ++y) {
        const Taps in{from + y * l.pitch, l.places};
        float* const row = j.out.row(0, channel, y);
        const Target to{row, j.out.plane_stride, length, outputs - o, j.bias, &j.last, channel};
        if (short_rows)
          DenseRow<I>(width, l.taps, w, ShortRows{in, l.pitch}, to);
        else
          DenseRow<I>(width, l.taps, w, in, to);
      }
    }
  }
}

}  // namespace
}  // namespace zem
