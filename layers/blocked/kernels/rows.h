#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>

// The convolutions' kernels. Each family is one row here; sums.inl instantiates its members from
// that row and fills its table. Steps and strides count floats. For blocks of 4: nc4hw4_table.h.
namespace zem {

// For kernels whose inputs are broadcast and whose weights are vectors. Every output is its bias,
// then one multiply-add for each input block, kernel row, kernel column and lane, in this order.
struct ProductArgs {
  const float* in;
  float* out;
  const float* weights;  // for every tap of an input block a cell, with a row for each channel
  const float* bias;     // null: none
  int64_t channels;      // of the input; spare lanes are never read
  int64_t in_block;
  int64_t out_block;
  int64_t weight_out_block;
  int64_t tiles = 1;  // runs of the kernel's pixels that follow each other
  bool more = false;  // for kernels with one tap: add to what the output holds

  // Kernels with one tap don't read these.
  int64_t kernel_w = 1;
  int64_t rows = 1;       // of the kernel, from the one that `in` points at
  int64_t first_tap = 0;  // which that is
  int64_t pixel_step = 0;
  int64_t column_step = 0;
  int64_t row_step = 0;
  int64_t weight_in_block = 0;
  int64_t lane_step = 1;   // within a block that isn't full, which may then be planes
  int64_t weight_row = 0;  // in taps, for border kernels: their kernel_w counts the columns in use

  bool relu = false;  // before the store; NaN and -0 become 0
};
using ProductKernel = void (*)(const ProductArgs* args);
using PointwiseKernelArgsNC8x = ProductArgs;

// For kernels that work lane by lane: the bias, then one multiply-add for each tap, row by row.
struct DepthwiseArgs {
  const float* in;  // at the first tap that is used, as `weights` is
  float* out;
  const float* weights;
  const float* bias;
  int64_t in_row;
  int64_t in_block;
  int64_t out_block;
  int64_t weight_block;
  int64_t kernel_w;  // the taps of a row for row kernels
  int64_t dilate_y;
  int64_t tap_columns;  // and for border kernels
  int64_t tap_rows;
  int64_t weight_row;
  int64_t pixel_step;
  int64_t column_step;
  bool relu;
};
using DepthwiseKernel = void (*)(const DepthwiseArgs* args);
using DepthwiseKernelArgsNC8x = DepthwiseArgs;

extern const std::array<std::array<ProductKernel, 6>, 2> kNC8xConvKernels;
extern const std::array<std::array<ProductKernel, 6>, 2> kNC8xPointwiseKernels;
extern const std::array<DepthwiseKernel, 16> kNC8xDepthwiseKernels;

enum class Sums { kTaps, kOneTap, kBorderTaps, kDepthwiseRow, kDepthwiseBorder };

// A family has a kernel for 1, 2, ... blocks with every number of pixels up to that entry of
// kWidths. Its row adds kStem and At, a kernel's place in the table.
template <const auto& kOwnTable, Sums kOwnSums, int kOwnLanes, int... kWidths>
struct KernelRow {
  static constexpr auto& kTable = kOwnTable;
  static constexpr Sums kSums = kOwnSums;
  static constexpr int kLanes = kOwnLanes;
  static constexpr int kBlocks = sizeof...(kWidths);
  static constexpr int kWidth[] = {0, kWidths...};  // by blocks
  static constexpr int kMostPixels = std::max({kWidths...});
  static constexpr int kPixelStep = 0;  // that kernels with taps have built in; 0: that of the args
};

struct ConvNC8xTileFMA : KernelRow<kNC8xConvKernels, Sums::kTaps, 8, 6, 6> {
  static constexpr char kStem[] = "ConvNC8xTileFMA";
  static constexpr auto& At(auto& table, int b, int p) { return table[2 - b][p - 1]; }
};
struct PointwiseNC8xFMA : KernelRow<kNC8xPointwiseKernels, Sums::kOneTap, 8, 6, 6> {
  static constexpr char kStem[] = "PointwiseNC8xFMA";
  static constexpr auto& At(auto& table, int b, int p) { return table[b - 1][p - 1]; }
};
struct DepthwiseBorderNC8xFMA : KernelRow<kNC8xDepthwiseKernels, Sums::kDepthwiseBorder, 8, 1, 1> {
  static constexpr char kStem[] = "DepthwiseBorderNC8xFMA";
  static constexpr auto& At(auto& table, int b, int) { return table[b - 1]; }
};
struct DepthwiseRowNC8xFMA : KernelRow<kNC8xDepthwiseKernels, Sums::kDepthwiseRow, 8, 7, 7> {
  static constexpr char kStem[] = "DepthwiseRowNC8xFMA";
  static constexpr auto& At(auto& table, int b, int p) { return table[2 + 7 * (b - 1) + p - 1]; }
};

template <class Row>
auto KernelOf(int blocks, int pixels) {
  return Row::At(Row::kTable, blocks, pixels);
}

// Such as "ConvNC8xTileFMA16x6".
template <class Row>
std::string KernelName(int blocks, int pixels) {
  return Row::kStem + std::to_string(blocks * Row::kLanes) + "x" + std::to_string(pixels);
}

// The families that the accelerators of one running mode call.
struct NC8xRows {
  static constexpr int kLanes = 8;
  static constexpr int kLeastTiles = 1;  // for the tile filter
  using Conv = ConvNC8xTileFMA;
  using Pointwise = PointwiseNC8xFMA;
  using DepthwiseBorder = DepthwiseBorderNC8xFMA;
  using DepthwiseRow = DepthwiseRowNC8xFMA;

  // A mode with families for fixed steps chooses among them here.
  static ProductKernel ConvKernel(int blocks, int pixels, int64_t /*pixel_step*/) {
    return KernelOf<Conv>(blocks, pixels);
  }
  static DepthwiseKernel DepthwiseRowKernel(int blocks, int pixels, int64_t /*pixel_step*/) {
    return KernelOf<DepthwiseRow>(blocks, pixels);
  }
};

// ---- 16 lanes. A table's stride row 0 reads the pixel step, rows 1 and 2 have that stride built
// in.

using NC16xConvKernelFn = ProductKernel;
using NC16xPointwiseKernelFn = ProductKernel;
using NC16xDepthwiseKernelFn = DepthwiseKernel;

extern const std::array<std::array<std::array<NC16xConvKernelFn, 14>, 3>, 4> kNC16xConvKernels;
extern const std::array<std::array<NC16xConvKernelFn, 14>, 2> kNC16xPlanesKernels;
extern const std::array<NC16xConvKernelFn, 4> kNC16xConvBorderKernels;
extern const std::array<std::array<NC16xPointwiseKernelFn, 14>, 2> kNC16xPointwiseKernels;
extern const std::array<std::array<NC16xDepthwiseKernelFn, 14>, 3> kNC16xDepthwiseKernels;
extern const std::array<NC16xDepthwiseKernelFn, 1> kNC16xDepthwiseBorderKernel;

// The widest whose sums, weights and one input fit into 32 registers.
template <int kStrideRow>
struct NC16xConvTileKernel : KernelRow<kNC16xConvKernels, Sums::kTaps, 16, 14, 14, 9, 6> {
  static constexpr char kStem[] = "NC16xConvTileKernel";
  static constexpr int kPixelStep = 16 * kStrideRow;
  static constexpr auto& At(auto& table, int b, int p) { return table[b - 1][kStrideRow][p - 1]; }
};
inline constexpr auto& kNC16xConvTileWidth = NC16xConvTileKernel<0>::kWidth;
// For a first layer of one block on planes. Every product loads its input, and a step that isn't
// built in leaves too few registers for 14 addresses.
template <int kStride>
struct NC16xPlanesKernel : KernelRow<kNC16xPlanesKernels, Sums::kTaps, 16, 14> {
  static constexpr char kStem[] = "NC16xPlanesKernel";
  static constexpr int kPixelStep = kStride;
  static constexpr auto& At(auto& table, int, int p) { return table[kStride - 1][p - 1]; }
};
struct NC16xConvBorderKernel
    : KernelRow<kNC16xConvBorderKernels, Sums::kBorderTaps, 16, 1, 1, 1, 1> {
  static constexpr char kStem[] = "NC16xConvBorderKernel";
  static constexpr auto& At(auto& table, int b, int) { return table[b - 1]; }
};
struct NC16xPointwiseKernel : KernelRow<kNC16xPointwiseKernels, Sums::kOneTap, 16, 14, 14> {
  static constexpr char kStem[] = "NC16xPointwiseKernel";
  static constexpr auto& At(auto& table, int b, int p) { return table[b - 1][p - 1]; }
};
template <int kStrideRow>
struct DepthwiseInteriorNC16xAVX512
    : KernelRow<kNC16xDepthwiseKernels, Sums::kDepthwiseRow, 16, 14> {
  static constexpr char kStem[] = "DepthwiseInteriorNC16xAVX512_";
  static constexpr int kPixelStep = 16 * kStrideRow;
  static constexpr auto& At(auto& table, int, int p) { return table[kStrideRow][p - 1]; }
};
struct DepthwiseBorderNC16xAVX512
    : KernelRow<kNC16xDepthwiseBorderKernel, Sums::kDepthwiseBorder, 16, 1> {
  static constexpr char kStem[] = "DepthwiseBorderNC16xAVX512_";
  static constexpr auto& At(auto& table, int, int) { return table[0]; }
};

struct NC16xRows {
  static constexpr int kLanes = 16;
  static constexpr int kLeastTiles = 16;
  using Conv = NC16xConvTileKernel<0>;
  using ConvBorder = NC16xConvBorderKernel;
  using Pointwise = NC16xPointwiseKernel;
  using DepthwiseBorder = DepthwiseBorderNC16xAVX512;
  using DepthwiseRow = DepthwiseInteriorNC16xAVX512<0>;

  static int StrideRow(int64_t pixel_step) {
    return pixel_step == 16 ? 1 : pixel_step == 32 ? 2 : 0;
  }
  static ProductKernel ConvKernel(int blocks, int pixels, int64_t pixel_step) {
    if (blocks == 1 && pixel_step <= 2) return kNC16xPlanesKernels[pixel_step - 1][pixels - 1];
    return kNC16xConvKernels[blocks - 1][StrideRow(pixel_step)][pixels - 1];
  }
  static DepthwiseKernel DepthwiseRowKernel(int /*blocks*/, int pixels, int64_t pixel_step) {
    return kNC16xDepthwiseKernels[StrideRow(pixel_step)][pixels - 1];
  }
};

}  // namespace zem
