#pragma once

#include <climits>

#include "layers/avx/kernels/last_step.h"
#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {

struct ConvGeometry {
  int kernel_h, kernel_w;
  int stride_h, stride_w;
  int pad_y, pad_x;  // 0 or more
  int dilate_y, dilate_x;
  int group;

  bool operator==(const ConvGeometry&) const = default;
};

// Taps read no more than the first so many of every stride_h rows.
ZEM_ALWAYS_INLINE int64_t RowsRead(const ConvGeometry& g) {
  const int64_t reach = int64_t{g.kernel_h - 1} * g.dilate_y + 1;
  return reach < g.stride_h ? reach : g.stride_h;
}

// Some rows of a convolution's output, for one picture.
struct ConvJob : ConvGeometry {
  ZEMBuffFp32Proxy in;   // the whole input, without a border
  ZEMBuffFp32Proxy out;  // the wanted rows only
  int first;             // where they stand in the whole output
  const float* weights;  // packed for the kernel
  const float* bias;     // of every output channel, then kSpareBiases zeros
  LastStep last;
  // For `dense` and `narrow`. Outputs are of every group, and begin at a multiple of 16.
  Band outputs = {0, INT_MAX};
  Band groups = {0, INT_MAX};  // for `depthwise` too
};
inline constexpr int kSpareBiases = 64;

// Input rows from `first` on that are wanted soon, four channels after this one. Neighbours may
// have written some of them, and what another core has comes slowly.
ZEM_ALWAYS_INLINE void FetchAhead(const ConvJob& j, int64_t channel, int64_t first, int64_t rows) {
  constexpr int64_t kMost = 1024;  // others follow by themselves
  const float* from = j.in.row(0, channel + 4, first > 0 ? first : 0);
  const int64_t wanted = rows * j.in.row_stride, floats = wanted < kMost ? wanted : kMost;
  // Eight lines at a time: the processor mispredicts the end of a long loop. And no more than are
  // wanted: others may be at work on the next.
  int64_t i = 0;
  for (; i + 128 <= floats; i += 128) {
#pragma GCC unroll 8
    for (int line = 0; line < 8; ++line) __builtin_prefetch(from + i + 16 * line);
  }
  for (; i < floats; i += 16) __builtin_prefetch(from + i);
}

// Where the general kernels find the input rows that a strip of output rows needs. At stride s,
// column c of a packed row stands in run c % s at place c / s: every tap reads neighbouring floats.
struct StripLayout {
  bool in_place;          // nothing is packed: the input has neither border nor stride
  bool flat;              // the strip is one long row for the kernel
  int64_t pitch;          // floats from a row to the next
  int64_t run;            // from a run to the next
  int64_t plane;          // from a channel to the next
  int taps;               // input channels of a group x elements of the kernel
  const int64_t* places;  // of all taps
};

// Tiles of 4 take whole rows of them, and outputs from a multiple of this on.
inline constexpr int kSmallTileOutputs = 32;

struct TileRange {
  Band tiles;
  Band outputs;  // channels, from a multiple of 8 on
  // In place of the job's weights: unpacked, for a multiple of 8 outputs. They are packed for a few
  // at a time.
  const float* kernels = nullptr;
};

// The tile filter for one size of tiles and of kernels. Its job holds the whole output.
struct TileKernels {
  int (*tiles)(const ConvJob&);
  void (*pack)(const float* weights, int outputs, int inputs, float* packed);
  int64_t (*scratch)(const ConvJob&, int tiles);  // floats; more for a job without weights
  void (*run)(const ConvJob&, const TileRange&, float* scratch);
};

// The convolution's kernels. Scratch memory begins on a cache line. Weights that one instance has
// packed don't fit another.
struct ConvKernels {
  int lanes;

  // Weights of `outputs` sums of `products` each, for all kernels without an order of their own.
  void (*pack)(const float* weights, int outputs, int products, float* packed);
  void (*dense)(const ConvJob&, const StripLayout&, float* scratch);
  void (*pack_narrow)(const float* weights, int outputs, int products, float* packed);
  void (*narrow)(const ConvJob&, const StripLayout&, float* scratch);
  // An input `in_cache` may be overwritten. Any other may go through kPointColumns floats of
  // scratch a channel.
  void (*points)(const ConvJob&, bool in_cache, float* scratch);
  // `zeros` is as long as an input row.
  void (*depthwise)(const ConvJob&, const float* zeros);
  void (*pack_columns)(const float* weights, int outputs, int inputs, float* packed);
  int64_t (*column_scratch)(const ConvJob&);
  void (*columns)(const ConvJob&, float* scratch);
  const TileKernels& (*tiles)(int tile, int kernel);
  // Maxima of 2x2 windows at stride 2, which stand between convolutions, for one picture.
  void (*halve)(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out);

  static const ConvKernels kAvx, kFma, kAvx512;
};
// 3x3 layers of fewer input channels are left to `columns`, others may take `tiles`.
inline constexpr int kLeastTileInputs = 8;

// Floats that `pack` writes.
ZEM_ALWAYS_INLINE int64_t PackedSize(int outputs, int64_t products) {
  return (int64_t{outputs} + 3) / 4 * 4 * products;
}

}  // namespace zem
