// Every kernel of every row of layers/blocked/kernels/rows.h against a scalar loop, bit for bit.
#include <cmath>

#include <gtest/gtest.h>

#include "layers/blocked/kernels/rows.h"
#include "tests/net_harness.h"
#include "zem/layers/blocked/blocked_forms.h"

namespace zem::test {
namespace {

constexpr float kUntouched = 99;

std::vector<float> Numbers(int count, int seed) { return Noise(1, 1, 1, count, seed).values; }

// Runs one kernel on made-up blocks and compares its whole output with a scalar loop. The loop
// starts from the bias and then goes through input blocks, taps and lanes, in this order. Each
// step is a std::fma, which rounds once. The comparison is exact, so another nesting or a separate
// multiplication and addition would give other bits.
template <class Row>
void CheckProducts(int blocks, int pixels, int channels, int rows, bool with_bias, bool relu) {
  constexpr int L = Row::kLanes, kTiles = 3;
  constexpr bool kTaps = Row::kSums != Sums::kOneTap;
  const int width = kTiles * pixels, in_blocks = (channels + L - 1) / L;
  ProductArgs a = {};
  a.channels = channels;
  a.tiles = kTiles;
  a.relu = relu;
  a.kernel_w = Row::kSums == Sums::kBorderTaps ? 2 : kTaps ? 3 : 1;
  a.weight_row = 3;
  a.first_tap = kTaps ? 2 : 0;
  // With 0 rows no tap is summed, and the result is the bias or 0. With 2 rows of 3 taps, starting
  // at 2, the weights used are at places 2 to 4 and 5 to 7, within the 9 of a block.
  a.rows = kTaps ? rows : 1;
  a.pixel_step = !kTaps ? L : Row::kPixelStep ? Row::kPixelStep : 3 * L;
  a.column_step = 2 * L;
  // Takes at least L floats for each pixel, even if the pixels are closer together, and two column
  // steps more for the third tap.
  a.row_step = width * std::max<int64_t>(a.pixel_step, L) + 2 * a.column_step;
  a.in_block = 2 * a.row_step;
  // One pixel more than the kernel has to write, so that the comparison also finds a write behind
  // the last tile.
  a.out_block = (width + 1) * L;
  a.weight_in_block = (kTaps ? 9 : 1) * L * L;
  // Weights are packed by the real number of channels, so a last input block with fewer lanes
  // takes less room. The loop below therefore steps by place * lanes * L within a block.
  a.weight_out_block = a.weight_in_block / L * channels;
  std::vector<float> in = Numbers(in_blocks * a.in_block, 1);
  for (size_t i = 0; i < in.size(); ++i) {
    // NaN in the lanes behind the last channel would show in the sums if a kernel read them. With
    // 5 channels and 8 lanes these are lanes 5 to 7.
    if (a.pixel_step >= L && int(i / a.in_block * L + i % L) >= channels) in[i] = NAN;
  }
  static const std::vector<float> weights = Numbers(4 * (37 + L) * 9 * L, 2);
  const std::vector<float> bias = Numbers(blocks * L, 3);
  std::vector<float> out(blocks * a.out_block, kUntouched), expected = out;
  for (int o = 0; o < blocks * L; ++o) {
    for (int p = 0; p < width; ++p) {
      float sum = with_bias ? bias[o] : 0;
      for (int block = 0; block < in_blocks; ++block) {
        const int lanes = std::min(L, channels - block * L);
        for (int tap = 0; tap < a.rows * a.kernel_w; ++tap) {
          const float* x = &in[block * a.in_block + tap / a.kernel_w * a.row_step +
                               tap % a.kernel_w * a.column_step + p * a.pixel_step];
          const int64_t place = a.first_tap + tap / a.kernel_w * a.weight_row + tap % a.kernel_w;
          const float* cell =
              &weights[o / L * a.weight_out_block + block * a.weight_in_block + place * lanes * L];
          for (int i = 0; i < lanes; ++i) sum = std::fma(x[i], cell[i * L + o % L], sum);
        }
      }
      expected[o / L * a.out_block + p * L + o % L] = relu ? std::max(sum, 0.0f) : sum;
    }
  }
  a.in = in.data();
  a.out = out.data();
  a.weights = weights.data();
  a.bias = with_bias ? bias.data() : nullptr;
  KernelOf<Row>(blocks, pixels)(&a);
  EXPECT_EQ(expected, out) << channels << " channels, " << rows << " rows";
}

// Does the same for depthwise kernels: each output lane sums only the taps of its own input lane,
// so there is no loop over input blocks.
template <class Row>
void CheckLanes(int blocks, int pixels, int rows, bool relu) {
  constexpr int L = Row::kLanes;
  DepthwiseArgs a = {};
  a.pixel_step = Row::kPixelStep ? Row::kPixelStep : 3 * L;
  a.column_step = 2 * L;
  a.in_row = pixels * a.pixel_step + 2 * a.column_step;
  a.dilate_y = 2;
  a.in_block = 5 * a.in_row;
  a.out_block = (pixels + 1) * L;
  a.kernel_w = 3;
  a.tap_columns = 2;
  a.tap_rows = rows;
  a.relu = relu;
  a.weight_row = 3 * L;
  a.weight_block = 9 * L;
  // A border kernel is expected to stop after tap_columns, here 2, while the weights still lie
  // kernel_w = 3 apart from row to row.
  const int columns = Row::kSums == Sums::kDepthwiseBorder ? a.tap_columns : a.kernel_w;
  const std::vector<float> in = Numbers(blocks * a.in_block, 1);
  const std::vector<float> weights = Numbers(blocks * a.weight_block, 2);
  const std::vector<float> bias = Numbers(blocks * L, 3);
  std::vector<float> out(blocks * a.out_block, kUntouched), expected = out;
  for (int ch = 0; ch < blocks * L; ++ch) {
    for (int p = 0; p < pixels; ++p) {
      float sum = bias[ch];
      for (int tap = 0; tap < rows * columns; ++tap) {
        const int y = tap / columns, x = tap % columns;
        sum = std::fma(in[ch / L * a.in_block + y * a.dilate_y * a.in_row + x * a.column_step +
                          p * a.pixel_step + ch % L],
                       weights[ch / L * a.weight_block + y * a.weight_row + x * L + ch % L], sum);
      }
      expected[ch / L * a.out_block + p * L + ch % L] = relu ? std::max(sum, 0.0f) : sum;
    }
  }
  a.in = in.data();
  a.out = out.data();
  a.weights = weights.data();
  a.bias = bias.data();
  KernelOf<Row>(blocks, pixels)(&a);
  EXPECT_EQ(expected, out) << rows << " rows";
}

template <class Row>
class BlockedKernelRow : public testing::Test {};
using AllRows = testing::Types<ConvNC8xTileFMA, PointwiseNC8xFMA, DepthwiseBorderNC8xFMA,
                               DepthwiseRowNC8xFMA, NC16xConvTileKernel<0>, NC16xConvTileKernel<1>,
                               NC16xConvTileKernel<2>, NC16xPlanesKernel<1>, NC16xPlanesKernel<2>,
                               NC16xConvBorderKernel, NC16xPointwiseKernel,
                               DepthwiseBorderNC16xAVX512, DepthwiseInteriorNC16xAVX512<0>,
                               DepthwiseInteriorNC16xAVX512<1>, DepthwiseInteriorNC16xAVX512<2>>;
TYPED_TEST_SUITE(BlockedKernelRow, AllRows);

TYPED_TEST(BlockedKernelRow, SumsInTheFixedOrder) {
  using Row = TypeParam;
  if (!UseBlocks(BlockedType(Row::kLanes))) GTEST_SKIP() << "the processor lacks the instructions";
  for (int blocks = 1; blocks <= Row::kBlocks; ++blocks) {
    for (int pixels = 1; pixels <= Row::kWidth[blocks]; ++pixels) {
      SCOPED_TRACE(KernelName<Row>(blocks, pixels));
      for (const int rows : {0, 2}) {
        // The type of the kernel's function pointer tells which check fits. The branch is chosen
        // while compiling, since a kernel of one kind doesn't take the arguments of the other.
        if constexpr (std::is_same_v<decltype(KernelOf<Row>(1, 1)), ProductKernel>) {
          for (const int channels : {5, 16, 37}) {
            // Only 16 channels go without bias. ReLU is on for 37 channels with 0 rows, and for 5
            // and 16 channels with 2 rows.
            CheckProducts<Row>(blocks, pixels, channels, rows, channels != 16,
                               (channels == 37) == (rows == 0));
          }
        } else {
          for (const bool relu : {false, true}) CheckLanes<Row>(blocks, pixels, rows, relu);
        }
      }
    }
  }
}

}  // namespace
}  // namespace zem::test
