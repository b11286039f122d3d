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
  const float* weights;  // cells of lanes x lanes, a row for each input lane
  const float* bias;     // null: none
  int64_t channels;      // of the input; spare lanes are never read
  int64_t in_block;
  int64_t out_block;
  int64_t weight_out_block;
  int64_t tiles = 1;  // runs of the kernel's pixels that follow each other

  // Kernels with one tap don't read these.
  int64_t kernel_w = 1;
  int64_t rows = 1;  // of the kernel, from the one that `in` and `weights` point at
  int64_t pixel_step = 0;
  int64_t column_step = 0;
  int64_t row_step = 0;
  int64_t weight_in_block = 0;
  int64_t lane_step = 1;  // within a block that isn't full, which may then be planes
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
};
using DepthwiseKernel = void (*)(const DepthwiseArgs* args);
using DepthwiseKernelArgsNC8x = DepthwiseArgs;

extern const std::array<std::array<ProductKernel, 6>, 2> kNC8xConvKernels;
extern const std::array<std::array<ProductKernel, 6>, 2> kNC8xPointwiseKernels;
extern const std::array<DepthwiseKernel, 16> kNC8xDepthwiseKernels;

enum class Sums { kTaps, kOneTap, kDepthwiseRow, kDepthwiseBorder };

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

}  // namespace zem
