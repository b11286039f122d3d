// Every slot of NC4HW4KernelTable in each of its states against a scalar loop, bit for bit.
#include <algorithm>
#include <cmath>

#include <gtest/gtest.h>

#include "layers/blocked/kernels/nc4hw4_table.h"
#include "tests/net_harness.h"
#include "zem/config/zemdevinfo.h"
#include "zem/layers/blocked/nc4hw4_layers.h"

namespace zem::test {
namespace {

using Table = NC4HW4KernelTable;
using Numbers = std::vector<float>;

// Marks places that a kernel must leave alone. Noise stays within -1 and 1, so the mark cannot be
// mistaken for an input.
constexpr float kUntouched = 99;

Numbers Some(int count, int seed) { return Noise(1, 1, 1, count, seed).values; }

// One set of kernels with what the scalar loops must know to match it: the floats in a vector and
// whether a multiply and an add round once.
struct State {
  const char* name;
  const Table* table;
  int lanes;
  bool fused;
};

class C4Table : public testing::TestWithParam<State> {
 protected:
  void SetUp() override {
    // Calling a table whose instructions the processor lacks would end the program, so such a
    // state is skipped before its test body runs.
    if ((lanes() == 8 && !UseAvx2()) || (GetParam().fused && !ZEMDevInfo::IsSupportFMAInner())) {
      GTEST_SKIP() << "the processor lacks the instructions";
    }
  }
  static const Table& table() { return *GetParam().table; }
  static int lanes() { return GetParam().lanes; }
  // std::fma rounds once, the plain form twice. The results are compared for equality, so the loop
  // has to round as the kernel does.
  static float MulAdd(float a, float b, float c) {
    return GetParam().fused ? std::fma(a, b, c) : a * b + c;
  }
};

TEST_P(C4Table, PacksTiles) {
  const int tile = table().tile_pixels, plane = 60;
  ASSERT_EQ(3 * lanes(), tile);
  const Numbers src = Some(2 * plane * 4, 1);
  for (const int l : {1, 6, 8}) {
    for (int e = 0; e < 2 * tile + 3; ++e) {
      Numbers out(e * l + 8, kUntouched), expected = out;
      for (int p = 0; p < e; ++p) {
        // The last tile is packed by its own width. With tiles of 24 and 30 pixels, pixel 27 lies
        // in the tile that starts at 24 and is 6 wide; for l = 6 its channel 2 goes to 24 * 6 + 2
        // * 6 + 3 = 159.
        const int first = p / tile * tile, width = std::min(tile, e - first);
        for (int k = 0; k < l; ++k) {
          expected[first * l + k * width + p - first] = src[(k / 4 * plane + p) * 4 + k % 4];
        }
      }
      table().PackTileA(out.data(), src.data(), e, l, plane);
      EXPECT_EQ(expected, out) << e << " pixels of " << l;
    }
  }
}

TEST_P(C4Table, MultipliesTilesOfEveryWidth) {
  // 18 channels need 5 blocks of 4. The loop expects results in all 20 lanes, so the kernels may
  // fill the two spare ones.
  constexpr int kChannels = 18, kBlocks = 5, kGap = 3;
  // Each output block has 4 floats more than a tile needs, which must stay untouched.
  const int tile = table().tile_pixels, c_block = 4 * tile + 4;
  const float limits[] = {1, 1, -0.5, 0.75};
  const Numbers bias = Some(4 * kBlocks, 3);
  // The last pair has a bias but no limits. The expected sums then leave the bias out, since it is
  // applied together with the limits.
  const std::pair<const float*, const float*> endings[] = {
      {limits, bias.data()}, {limits, nullptr}, {nullptr, bias.data()}};
  for (const int l : {1, 6, 13}) {
    const Numbers a = Some(l * tile, 1), b = Some(kBlocks * (4 * l + kGap), 2);
    // The strides and the gap are in bytes, hence the factors of 4, while l and the channels are
    // plain counts.
    const size_t parameter[] = {4u * tile, size_t(l), kChannels, 4u * c_block, 0, 4 * kGap};
    for (int width = 0; width <= tile; ++width) {
      for (const auto& [post, added] : endings) {
        Numbers out(kBlocks * c_block, kUntouched), expected = out;
        for (int o = 0; o < 4 * kBlocks; ++o) {
          for (int p = 0; p < width; ++p) {
            // With 8 lanes, the last pixel of a remainder of 1 or 6 is summed along the depth in
            // four running sums. For l = 13 these take k = 0 to 11, and k = 12 is added after they
            // are merged.
            const bool single = lanes() == 8 && p == width - 1 && width % 8 % 5 == 1;
            const int split = single ? l / 4 * 4 : 0;
            const auto add = [&](int k, float& sum) {
              sum = MulAdd(a[k * tile + p], b[o / 4 * (4 * l + kGap) + 4 * k + o % 4], sum);
            };
            float parts[4] = {};
            for (int k = 0; k < split; ++k) add(k, parts[k % 4]);
            // Float addition depends on its order, so the four sums must be merged in exactly this
            // one.
            float sum = (parts[3] + parts[1]) + (parts[2] + parts[0]);
            for (int k = split; k < l; ++k) add(k, sum);
            if (post) sum = std::clamp(sum + (added ? added[o] : 0), post[2], post[3]);
            expected[o / 4 * c_block + 4 * p + o % 4] = sum;
          }
        }
        table().PackedMatMulTail(out.data(), a.data(), b.data(), width, parameter, nullptr, post,
                                 added);
        EXPECT_EQ(expected, out) << "PackedMatMulTail" << width << ", depth " << l;
        // PackedMatMul takes no width: it works on whole tiles, and its result must equal that of
        // the tail function at full width.
        if (width < tile) continue;
        std::ranges::fill(out, kUntouched);
        table().PackedMatMul(out.data(), a.data(), b.data(), parameter, nullptr, post, added);
        EXPECT_EQ(expected, out) << "PackedMatMul, depth " << l;
      }
    }
  }
}

TEST_P(C4Table, SumsDepthwiseLines) {
  // The largest reach is pixel 30 at step 12 with the third tap and last lane: 360 + 16 + 3 = 379,
  // still inside a row of 400.
  constexpr int kRow = 400, kOutRow = 128;
  const Numbers src = Some(4 * kRow, 1), weight = Some(2 * 3 * 4, 2);
  for (const int step : {4, 8, 12}) {
    for (int width = 0; width < 32; ++width) {
      Numbers out(2 * kOutRow, kUntouched), expected = out;
      for (int i = 0; i < 2 * width * 4; ++i) {
        const int y = i / 4 / width, x = i / 4 % width;
        float sum = 0;
        for (int tap = 0; tap < 6; ++tap) {
          // Multiplied and added in two roundings in every state, the fused one too. Taps are 8
          // floats apart in a line and two rows apart between lines.
          sum += src[(y + tap / 3 * 2) * kRow + x * step + tap % 3 * 8 + i % 4] *
                 weight[4 * tap + i % 4];
        }
        expected[y * kOutRow + 4 * x + i % 4] = sum;
      }
      table().DepthwiseLineC4(out.data(), src.data(), weight.data(), width, step, 3, 2, 8, 2 * kRow,
                              2, kRow, kOutRow);
      EXPECT_EQ(expected, out) << "DepthwiseLineC4, " << width << " pixels, step " << step;
    }
  }
}

TEST_P(C4Table, MultipliesCells) {
  constexpr int kIn = 3, kOut = 2, kGap = 5, kStride = 40;
  for (int width = 0; width <= 9; ++width) {
    const Numbers src = Some(kIn * width * 4, 1), weight = Some(kOut * (16 * kIn + kGap), 2);
    Numbers out(kOut * kStride, kUntouched), expected = out;
    for (int o = 0; o < 4 * kOut; ++o) {
      for (int x = 0; x < width; ++x) {
        // One running sum for each input lane, merged in pairs at the end. Adding the 12 products
        // in a single sum could differ in the last bit.
        float s[4] = {};
        for (int i = 0; i < 4 * kIn; ++i) {
          // A cell has 16 weights, four input lanes for each output lane, and kGap floats follow
          // the cells of an output block.
          s[i % 4] =
              MulAdd(src[(i / 4 * width + x) * 4 + i % 4],
                     weight[o / 4 * (16 * kIn + kGap) + i / 4 * 16 + o % 4 * 4 + i % 4], s[i % 4]);
        }
        expected[o / 4 * kStride + 4 * x + o % 4] = (s[0] + s[1]) + (s[2] + s[3]);
      }
    }
    table().GemmC4(out.data(), src.data(), weight.data(), kIn, kStride, kOut, width, kGap);
    EXPECT_EQ(expected, out) << "GemmC4, width " << width;
    // The slot of fixed width is comparable at the width that the table names, so the loop has to
    // reach that width.
    if (width != table().gemm_width) continue;
    std::ranges::fill(out, kUntouched);
    table().GemmC4Width8(out.data(), src.data(), weight.data(), kIn, kStride, kOut, kGap);
    EXPECT_EQ(expected, out) << "GemmC4Width8";
  }
}

TEST_P(C4Table, DealsAVectorsProductToThreads) {
  constexpr int l = 19, h = 26, kThreads = 2;
  const Numbers a = Some(l, 1), b = Some(l * h, 2), biases = Some(h, 3);
  for (const bool transposed : {false, true}) {
    for (const float* bias : {biases.data(), static_cast<const float*>(nullptr)}) {
      for (int thread = 0; thread < kThreads; ++thread) {
        Numbers c(h + 1, kUntouched);
        const MatVecMulParam param = {1, l, h, kThreads, false, transposed};
        table().MatVecMul(a.data(), b.data(), c.data(), bias, &param, thread);
        for (int n = 0; n <= h; ++n) {
          // Without transposing, whole vectors are dealt out in turn: with 8 lanes thread 0 gets
          // columns 0 to 7 and 16 to 23, thread 1 gets 8 to 15. The left-over columns 24 and 25,
          // like all columns when transposed, are dealt singly.
          const bool in_vector = !transposed && n < h / lanes() * lanes();
          // Column h is one past the end. It and the other thread's columns must stay as they
          // were.
          if (n == h || (in_vector ? n / lanes() : n) % kThreads != thread) {
            EXPECT_EQ(kUntouched, c[n]) << n;
            continue;
          }
          float sum = bias ? bias[n] : 0;
          for (int k = 0; k < l; ++k)
            sum = MulAdd(a[k], b[transposed ? n * l + k : k * h + n], sum);
          // Whole vectors add in the order of this loop and match exactly. The other columns may
          // add in another order and get a small tolerance.
          EXPECT_NEAR(sum, c[n], in_vector ? 0 : 1e-5) << n;
        }
      }
    }
  }
}

TEST_P(C4Table, AddsBiasesAndRows) {
  const Numbers bias = Some(8, 1);
  const struct {
    Table::PostFunction function;
    float min, max;
  } posts[] = {{table().AddBiasC4, -INFINITY, INFINITY},
               {table().AddBiasReluC4, 0, INFINITY},
               {table().AddBiasRelu6C4, 0, 6}};
  for (const int pixels : {0, 1, 2, 7}) {
    for (const auto& [function, min, max] : posts) {
      Numbers out = Some(8 * pixels + 4, 2);
      // Stretches the noise to about -10 to 10, so that both 0 and 6 cut something off.
      for (float& value : out) value *= 10;
      // std::fmax passes over a NaN, so the bounded functions must turn it into 0. The plain one
      // gets none, as this formula would expect minus infinity there.
      if (min == 0 && pixels > 0) out[1] = NAN;
      Numbers expected = out;
      for (int i = 0; i < 8 * pixels; ++i) {
        expected[i] = std::fmin(std::fmax(out[i] + bias[i / 4 / pixels * 4 + i % 4], min), max);
      }
      function(out.data(), bias.data(), pixels, 2);
      EXPECT_EQ(expected, out) << pixels << " pixels from " << min << " to " << max;
    }
    const Numbers a = Some(64, 3), b = Some(64, 4);
    for (const int sign : {1, -1}) {
      Numbers c(80, kUntouched), expected = c;
      for (int y = 0; y < 2; ++y) {
        // The three strides of 40, 32 and 29 differ, so a kernel that mixes them up is caught.
        for (int i = 0; i < 4 * pixels; ++i)
          expected[y * 40 + i] = a[y * 32 + i] + sign * b[y * 29 + i];
      }
      (sign > 0 ? table().MatrixAddC4 : table().MatrixSubC4)(c.data(), a.data(), b.data(), pixels,
                                                             40, 32, 29, 2);
      EXPECT_EQ(expected, c) << pixels << " pixels, sign " << sign;
    }
  }
}

TEST_P(C4Table, ExponentiatesAndConvertsCodes) {
  const float params[] = {0.69314718f, 1.44269504f, 1, 1, 0.5f, 1.f / 6, 1.f / 24, 1.f / 120};
  const Numbers x = {0, 1, -1, 0.3, -7.5, 20, 1000, -1000, 2, 3, 4, 5, -2, -3, -4, -5};
  Numbers powers(17, kUntouched);
  table().ExpNegC8(powers.data(), x.data(), params, 2);
  for (int i = 0; i < 16; ++i) {
    // The ratio to the true value makes this a relative error. The exponent is cut to 87 either
    // way, so 1000 gives exp(-87) and not 0.
    EXPECT_NEAR(1, powers[i] / std::exp(-std::clamp<double>(x[i], -87, 87)), 2e-5) << x[i];
  }
  EXPECT_EQ(kUntouched, powers[16]);

  const float scale[] = {1, 1, 2, 0.5};
  const Numbers reals = {0.49, 0.5, -0.25, -0.98, 300, -300, 1.25, -5, 7, -2.5, 3, 9};
  std::vector<int8_t> codes(13, 99);
  table().FloatToInt8C4(reals.data(), codes.data(), 3, scale, -100, 127);
  // Halves go away from zero: -0.25 * 2 = -0.5 becomes -1 and 1.25 * 2 = 2.5 becomes 3. 300 and
  // -300 stop at the limits 127 and -100.
  EXPECT_EQ((std::vector<int8_t>{0, 1, -1, 0, 127, -100, 3, -3, 7, -3, 6, 5, 99}), codes);
  Numbers back(13, kUntouched);
  // This multiplies by the scale as well, so it does not undo the first step: code 3 with scale 2
  // gives 6, not 1.25.
  table().Int8ToFloatC4(back.data(), codes.data(), scale, 3);
  EXPECT_EQ((Numbers{0, 1, -2, 0, 127, -100, 6, -1.5, 7, -3, 12, 2.5, kUntouched}), back);
}

INSTANTIATE_TEST_SUITE_P(States, C4Table,
                         testing::Values(State{"Sse", &Table::kSse, 4, false},
                                         State{"Avx", &Table::kAvx, 8, false},
                                         State{"Fma", &Table::kFma, 8, true}),
                         [](const auto& info) { return info.param.name; });

TEST(C4Packing, AConvolutionInstallsTheProcessorsTable) {
  const bool fma = ZEMDevInfo::IsSupportFMAInner();
  // Asks for the opposite of what the processor offers, so that the check cannot pass on a table
  // left by an earlier test.
  InstallNC4HW4Kernels(!fma);
  const ZEMConvolutionAVXNc4hw4 layer;
  EXPECT_EQ(fma ? &Table::kFma : &Table::kAvx, &Table::Current());
  int32_t e, l, h;
  GetNC4HW4TileSizes(&e, &l, &h);
  EXPECT_EQ((std::vector{24, 1, 4}), (std::vector{e, l, h}));
}

TEST(C4Packing, GoesBetweenPlanesRowsAndBlocks) {
  for (const int area : {0, 1, 5, 12}) {
    for (const int c : {0, 1, 4, 6}) {
      SCOPED_TRACE(testing::Message() << c << " channels of " << area);
      // Channels are filled up to whole blocks: 6 channels of 5 take 40 floats, and those of
      // channels 6 and 7 must be zero.
      const int size = (c + 3) / 4 * 4 * area;
      const Numbers planes = Some(c * area, 1);
      Numbers expected(size + 1, kUntouched), blocks = expected, from_rows = expected;
      for (int i = 0; i < size; ++i) {
        const int ch = i / 4 / area * 4 + i % 4;
        expected[i] = ch < c ? planes[ch * area + i / 4 % area] : 0;
      }
      PackMatrixB(blocks.data(), planes.data(), c, area, true);
      EXPECT_EQ(expected, blocks);
      Numbers rows(planes.size()), back(planes.size());
      const int32_t dims[] = {c, area, area, c};
      TransposeMatrixF32(rows.data(), planes.data(), dims);
      // The same values laid out row by row must give the same blocks when the flag says they are
      // not planes.
      PackMatrixB(from_rows.data(), rows.data(), c, area, false);
      EXPECT_EQ(expected, from_rows);
      UnpackNC4HW4ToNCHW(back.data(), blocks.data(), area, c);
      EXPECT_EQ(planes, back);
    }
  }
}

TEST(C4Packing, ClampsATileAndCountsBlocks) {
  Numbers tile = {NAN, -9, 1, 9, kUntouched, 0, 1, 2, 3};
  // 5 channels make two blocks, and 20 bytes are the 5 floats from one block to the next, so the
  // second starts at index 5.
  const size_t parameter[] = {0, 0, 5, 20, 0, 0};
  const float post[] = {1, 1, -2, 4}, bias[] = {1, 1, 1, 1, 0, 1, 2, 3};
  PostClampC4(tile.data(), 1, parameter, post, bias);
  // A NaN ends at the lower limit, 9 + 1 is cut to 4, and the float between the blocks is left
  // alone.
  EXPECT_EQ((Numbers{-2, -2, 2, 4, kUntouched, 0, 2, 4, 4}), tile);
  // The blocks of 4 in the least common multiple of x and 4: for 6 that is 12, so 3 blocks.
  for (const auto& [x, blocks] : {std::pair{4, 1}, {8, 2}, {6, 3}, {5, 5}}) {
    EXPECT_EQ(blocks, C4BlockMultiple(x));
  }
}

}  // namespace
}  // namespace zem::test
