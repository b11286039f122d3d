#pragma once

#include <cstdint>

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {

// Pictures whose channels lie side by side in blocks of kLanes. Pixels, rows, blocks and pictures
// follow each other without gaps.
template <int kLanes>
struct BlockedImage {
  int32_t n, c, h, w;
  float* data;

  ZEM_ALWAYS_INLINE int blocks() const { return (int64_t{c} + kLanes - 1) / kLanes; }
  ZEM_ALWAYS_INLINE int64_t row_stride() const { return int64_t{w} * kLanes; }
  ZEM_ALWAYS_INLINE int64_t block_stride() const { return h * row_stride(); }
  ZEM_ALWAYS_INLINE float* at(int64_t picture, int64_t block, int64_t y = 0, int64_t x = 0) const {
    return data + (picture * blocks() + block) * block_stride() + y * row_stride() + x * kLanes;
  }
  ZEM_ALWAYS_INLINE BlockedImage Picture(int index) const { return {1, c, h, w, at(index, 0)}; }
};
using NC8xTensorDesc = BlockedImage<8>;
using NC16xTensorDesc = BlockedImage<16>;

// What is done to every element behind a convolution, or on its own.
struct Activation {
  enum Type : int32_t { kNone, kRelu, kClip, kPRelu, kLeakyRelu };

  Type type = kNone;
  const float* slopes = nullptr;  // of every channel; one for kLeakyRelu
  float min = 0, max = 0;

  // The one that convolutions' kernels apply themselves: NaN and -0 become 0.
  ZEM_ALWAYS_INLINE bool IsMaxWithZero() const {
    return type == kClip && min == 0 && !__builtin_signbit(min) && max == __builtin_inff();
  }
  ZEM_ALWAYS_INLINE static Activation Slopes(const float* slopes, int count) {
    return {count == 1 ? kLeakyRelu : kPRelu, slopes};
  }
};

// One direction of a pooling's windows. Beyond `bordered`, the last row or column is repeated.
struct PoolAxis {
  int kernel, stride, pad, bordered;
};

// The outputs along one axis whose whole window lies inside the input. Kernels call it too, so it
// calls nothing itself.
ZEM_ALWAYS_INLINE Band WindowsInside(int outputs, int inputs, int kernel, int stride, int pad,
                                     int dilation = 1) {
  const int64_t room = int64_t{inputs} + pad - (kernel - 1ll) * dilation - 1;
  const int64_t bordered = (int64_t{pad} + stride - 1) / stride;
  const int64_t fitting = room < 0 ? 0 : room / stride + 1;
  const int first = bordered < outputs ? bordered : outputs;
  return {first, fitting < first ? first : fitting < outputs ? int(fitting) : outputs};
}

// An output row or column of a bilinear resize: this much of the second, the rest of the first.
struct Between {
  int first, second;
  float part;
};

// Some tiles of a convolution by the tile filter. They are counted row by row, and each gives 4x4
// pixels. The values at one of a tile's points are an image of `tiles.size()` pixels.
struct TileStrip {
  static constexpr int kSide = 4;

  Band tiles;
  int across;  // tiles in a row
  int pad_y, pad_x;
  float* points;
  int64_t point_stride;
};

// The kernels that differ only in their lanes. Those with `rows` compute these rows of the output,
// in all pictures and blocks. Spare lanes of inputs may hold anything; those of outputs become 0.
template <int kLanes>
struct BlockedKernels {
  using Image = const BlockedImage<kLanes>&;

  // `in` and `out` may be the same.
  void (*activate)(Image in, Image out, Band rows, const Activation& activation);
  // By ZEMEltwise's operation. An input may have one channel, one row or one column for all. Only
  // the sum has factors; the maximum is `second` where a lane is NaN.
  void (*eltwise[3])(Image first, Image second, Image out, Band rows, float a, float b);
  void (*softmax)(Image in, Image out, Band rows);
  // Maximum and average.
  void (*pool[2])(Image in, Image out, Band rows, const PoolAxis& down, const PoolAxis& across);
  void (*nearest)(Image in, Image out, Band rows, int stride_h, int stride_w);
  // `scratch` takes two of the output's rows.
  void (*bilinear)(Image in, Image out, Band rows, const Between* down, const Between* across,
                   float* scratch);
  // MoveChannels.
  void (*move)(const float* from, int64_t from_stride, int from_first, float* to, int64_t to_stride,
               int to_first, int channels, int64_t pixels);

  // 3x3 at stride 1 in one block: kDepthwiseRows rows of `pixels` outputs from an input without
  // a border, summed as the tables' kernels do. With `edges`, also the column before and the one
  // behind them, whose windows lack a column.
  static constexpr int kDepthwiseRows = 4;
  void (*depthwise3x3)(const float* in, int64_t in_row, float* out, int64_t out_row, int pixels,
                       const float* weights, const float* bias, bool relu, bool edges);
  // The same at stride 2, for one row.
  void (*depthwise3x3_halving)(const float* in, int64_t in_row, float* out, int pixels,
                               const float* weights, const float* bias, bool relu);

  // The tile filter, on one picture.
  struct Tiles {
    int side;  // of a tile of the input
    // Of one block of outputs, whose kernels lie `apart`: at every point a vector for each input.
    void (*weights)(const float* kernels, int64_t apart, int outputs, int inputs, float* points,
                    int64_t point_stride);
    void (*into)(Image in, const TileStrip& strip);
    void (*out_of)(const TileStrip& strip, const float* bias, const Activation& activation,
                   Image out);
  } tiles3x3, tiles5x5;

  // The caller has asked UseBlocks().
  static const BlockedKernels& Get();
};

template <>
const BlockedKernels<4>& BlockedKernels<4>::Get();
template <>
const BlockedKernels<8>& BlockedKernels<8>::Get();
template <>
const BlockedKernels<16>& BlockedKernels<16>::Get();

}  // namespace zem
