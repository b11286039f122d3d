#pragma once

#include "zem/core/zembuff_proxy.h"
#include "zem/layers/quant/rounding.h"

// Convolutions of 8-bit codes that multiply unsigned bytes by signed ones, four to a lane. A step
// is four input channels at one place of the kernel; a panel is `lanes` output channels, and holds
// four weights of each for one step after another.
//
// The biases already hold -(the byte that stands for 0) x (the sum of the channel's weights). That
// byte is the zero point for uint8, and 128 for int8, whose codes are raised on their way in.
namespace zem {

inline constexpr int kByteStep = 4;
inline constexpr int kPanelsInTile = 2;  // that take sorted steps in one order

// A rectangle of output pixels, with all channels. Strides are in bytes.
struct ByteBlock {
  const uint8_t* in;  // the first pixel's window, inside a border
  int64_t in_column;  // from a window to the next
  int64_t in_row;
  int steps;
  const int64_t* offsets;  // of the steps in a window; of sorted ones, one tile after another
  // Of sorted steps, so many of each tile can't saturate, and go first. The others of uint8 add
  // their products in pairs, which are limited to 16 bits; those of int8 give exact sums too.
  const int* exact;
  const int8_t* panels;
  const int32_t* bias;  // both are padded to whole panels
  const float* scales;
  float out_scale;    // int8: code = sum x out_scale / scale, halves away from zero,
  CodeLimits limits;  // within these
  // int8: those of FindCodeFactor, padded as well; zeros for a panel unless all its channels have
  // one.
  const float* factors;
  int32_t least_sum;  // uint8: code = max(sum, least_sum) x scale, halves to even, + zero_point
  uint8_t zero_point;
  uint8_t* out;
  int channels, rows, columns;
  int64_t out_channel;  // int8: from a plane to the next
  int64_t out_column;   // uint8: the channels, padded to 4
  int64_t out_row;
};

// Some rows of one int8 picture whose planes are convolved one by one, with a square kernel.
struct DepthwiseRows {
  ZEMBuffInt8Proxy in;   // the whole picture; zeros lie on all its sides
  ZEMBuffInt8Proxy out;  // the wanted rows only
  int first;             // where they stand in the whole output
  int kernel, stride;    // 3 or 5; 1 or 2
  int pad_y, pad_x;
  const int8_t* weights;  // in the order of the file
  const int32_t* bias;
  const float* scales;
  const float* factors;  // of FindCodeFactor
  float out_scale;
  CodeLimits limits;
};

inline constexpr int kDepthwiseAtOnce = 4;  // output rows that share what they read

// The bordered rows of one plane, whose codes begin on a cache line. Kernels read a register beyond
// the last window.
ZEM_ALWAYS_INLINE int64_t DepthwiseBorder(const DepthwiseRows& job) {
  return (int64_t{job.pad_x} + 63) / 64 * 64;
}
ZEM_ALWAYS_INLINE int64_t DepthwisePitch(const DepthwiseRows& job) {
  const int64_t read = int64_t{job.out.w} * job.stride + job.kernel, codes = job.in.w;
  return DepthwiseBorder(job) + ((read > codes ? read : codes) + 63) / 64 * 64 + 128;
}
ZEM_ALWAYS_INLINE int64_t DepthwiseScratch(const DepthwiseRows& job) {
  return (int64_t{job.out.h + kDepthwiseAtOnce} * job.stride + job.kernel) * DepthwisePitch(job);
}

// Whose windows `planes` may read behind a row's end.
inline constexpr int kMostColumnsBeyond = 31;

// Bytes of scratch memory for `planes`.
ZEM_ALWAYS_INLINE int64_t PlanesScratch(int64_t columns) { return (columns + 63) / 64 * 64 * 32; }

// All instances give the same codes. Scratch memory begins on a cache line.
struct ByteConvKernels {
  int lanes;
  bool sorts_int8;  // the steps of uint8 always are
  // uint8. A pixel's spare channels get the zero point.
  void (*pixels)(const ByteBlock& block);
  void (*depthwise)(const DepthwiseRows& job, uint8_t* scratch);
  // `join` makes a row of raised codes, four to a column, from the rows of four planes, for
  // `columns` rounded up to 32.
  void (*join)(const int8_t* const* rows, int columns, uint8_t* to);
  // int8. It writes the rows' padding.
  void (*planes)(const ByteBlock& block, uint8_t* scratch);

  static const ByteConvKernels kAvx2, kVnni, kAvx512Vnni;
};

}  // namespace zem
