/*
 * Checks maximum and average pooling in AVX against the plain layer over many windows, borders,
 * sizes and thread counts. Pooling turns a Windows value into a single-layer case, and kWindows
 * holds the shapes that two of the tests share. Maxima are mostly compared bit by bit, averages
 * with a small tolerance unless only the number of threads changes. The last test calls the kernel
 * for byte codes directly and works out what it expects with a plain loop.
 */
#include <algorithm>
#include <cfloat>
#include <cmath>

#include <gtest/gtest.h>

#include "layers/avx/kernels/pooling.h"
#include "tests/avx_support.h"

namespace zem::test {
namespace {

using AvxPooling = AvxTest;

// Borders default to 0. An empty initialiser also makes kernel and stride 0, which the tests use
// only together with global pooling.
struct Windows {
  int kernel_w, kernel_h, stride_w, stride_h;
  int left = 0, top = 0, right = 0, bottom = 0;
};

LayerCase Pooling(int type, const Windows& w, const Blob& in, bool global = false) {
  std::string json;
  // The first pair fixes the value type as int, so the flag is written as 0 or 1.
  for (const auto& [key, value] : {std::pair{"pooling_type", type},
                                   {"kernel_w", w.kernel_w},
                                   {"kernel_h", w.kernel_h},
                                   {"stride_w", w.stride_w},
                                   {"stride_h", w.stride_h},
                                   {"pad_w_begin", w.left},
                                   {"pad_h_begin", w.top},
                                   {"pad_w_end", w.right},
                                   {"pad_h_end", w.bottom},
                                   {"global_pooling", global}}) {
    json += (json.empty() ? "{\"" : ", \"") + std::string(key) + "\": " + std::to_string(value);
  }
  return {"Pooling", "", {in}, {}, "", json + "}"};
}

// Kernel, stride and border, each across before down; the border goes left, top, right, bottom. So
// the fifth entry is 5 wide and 4 high, steps 1 across and 3 down, and has 2 columns at the left
// and 1 row below.
const Windows kWindows[] = {
    {2, 2, 2, 2},
    {3, 3, 2, 2},
    {3, 3, 2, 2, 1, 1, 1, 1},
    {3, 3, 1, 1, 1, 1, 1, 1},
    {5, 4, 1, 3, 2, 0, 0, 1},
    {5, 5, 2, 2, 0, 2, 3, 0},
    {2, 2, 3, 3},
    {4, 1, 5, 4, 3, 1, 0, 0},
    {1, 2, 1, 2},
    {1, 3, 1, 3},
    {1, 1, 2, 2},
    {1, 1, 2, 2, 0, 2},
    {1, 3, 1, 1, 0, 0, 1, 0},
    {2, 2, 2, 2, 11, 4, 20, 3},  // windows of nothing but border
};

TEST_F(AvxPooling, AgreesWithThePlainLayerAtEveryEdge) {
  for (const Windows& windows : kWindows) {
    for (const int width : {0, 1, 6, 7, 8, 9, 17, 38, 40}) {
      // Width 40 stands for pictures without rows, width 0 for those without columns; other
      // heights run from 11 to 13.
      const int height = width == 40 ? 0 : 11 + width % 3;
      // Leaves out sizes in which not one window fits. An empty picture still counts where the
      // border alone holds a window, as in the last entry with 11 + 20 columns.
      if (width + windows.left + windows.right < windows.kernel_w) continue;
      if (height + windows.top + windows.bottom < windows.kernel_h) continue;
      for (const int type : {0, 1}) {
        const LayerCase row = Pooling(type, windows, Noise(2, 2, height, width));
        for (const ZEMTrainingTool_ tool : {0, 3}) {
          SCOPED_TRACE(row.json + ", width " + std::to_string(width) + ", tool " +
                       std::to_string(tool));
          Net plain = NetOf(row), vector = NetOf(row, ZEMRUNNINGMODE_AVX);
          // Both nets need the same tool, or they might not mean the same windows.
          plain.training_tool = vector.training_tool = tool;
          // Type 0, the maximum, must agree exactly; type 1, the average, may differ by 3e-7.
          ExpectBlob(OutputOf(plain, row.inputs), OutputOf(vector, row.inputs), type * 3e-7);
        }
      }
    }
  }
}

TEST_F(AvxPooling, GivesTheSameBitsInBands) {
  // Bands of rows, and of channels.
  for (const Blob& in : {Noise(2, 3, 110, 77), Noise(2, 87, 9, 10)}) {
    for (const Windows& windows : kWindows) {
      // Averages, because a sum taken in another order can change its last bits, which a maximum
      // cannot.
      const LayerCase row = Pooling(1, windows, in);
      SCOPED_TRACE(row.json + ", height " + std::to_string(in.h));
      ExpectBlob(OutputOf(row, ZEMRUNNINGMODE_AVX), OutputOf(row, ZEMRUNNINGMODE_AVX, 3), 0);
    }
  }
}

TEST_F(AvxPooling, NeitherNaNNorMinusInfinityIsAMaximum) {
  // The first window holds 1 and 0 beside NaN and gives 1. The second has only NaN and -infinity,
  // the third only NaN, and both give -FLT_MAX. The last one gives -2. The padding of 9 is larger
  // than any value, so reading it would show.
  const Blob in = {
      1, 2, 2, 4, {NAN, 1, NAN, NAN, 0, NAN, NAN, -INFINITY, NAN, NAN, -3, -2, NAN, NAN, -4, NAN}};
  ExpectBlob({1, 2, 1, 2, {1, -FLT_MAX, -FLT_MAX, -2}},
             OutputWithPadding(Pooling(0, {2, 2, 2, 2}, in), 9), 0);
  ExpectBlob({1, 2, 1, 1, {1, -2}}, OutputWithPadding(Pooling(0, {}, in, true), 9), 0);
}

// 2x2 windows, whose last ones may reach over the edge, or find nothing but border.
TEST_F(AvxPooling, HalvesFramesOfAnySizeInBands) {
  for (const auto& [height, width] : {std::pair{131, 77}, {130, 78}, {9, 35}, {2, 1}, {1, 1}}) {
    Blob in = Noise(2, 12, height, width);
    for (size_t i = 0; i < in.values.size(); ++i) {
      float& value = in.values[i];
      value -= 2;  // less than any padding
      // Besides every third value, a run of 40 in each 280 is lost, so that some windows hold no
      // number at all.
      if (i % 3 == 0 || i / 40 % 7 == 0) value = i % 2 ? NAN : -INFINITY;
    }
    // Bit 0 adds a column at the right, bit 1 a row below.
    for (const int border : {0, 1, 2, 3}) {
      const LayerCase row = Pooling(0, {2, 2, 2, 2, 0, 0, border % 2, border / 2}, in);
      // A picture of 1 x 1 needs both borders before a window fits.
      if (std::min(height + border / 2, width + border % 2) < 2) continue;
      for (const ZEMTrainingTool_ tool : {0, 3}) {
        Net plain = NetOf(row), vector = NetOf(row, ZEMRUNNINGMODE_AVX);
        plain.training_tool = vector.training_tool = tool;
        const Blob expected = OutputOf(plain, {in});
        WithEachVectorType([&](const char* name) {
          SCOPED_TRACE(row.json + ", width " + std::to_string(width) + ", tool " +
                       std::to_string(tool) + ", " + name);
          ExpectBlob(expected, OutputOf(vector, {in}, 3), 0);
        });
      }
    }
  }
}

TEST_F(AvxPooling, PaddingNeverCounts) {
  for (const int width : {1, 7, 8, 9, 17, 29}) {
    for (const int type : {0, 1}) {
      const Blob in = Noise(2, 3, 4, width);
      // One row with windows that reach into the border, and one that pools the whole plane.
      for (const LayerCase& row :
           {Pooling(type, {3, 3, 2, 2, 1, 1, 2, 1}, in), Pooling(type, {}, in, true)}) {
        SCOPED_TRACE(row.json + ", width " + std::to_string(width));
        // NaN would not show in a maximum.
        ExpectBlob(OutputOf(row, ZEMRUNNINGMODE_C), OutputWithPadding(row, type ? NAN : 9), 3e-7);
      }
    }
  }
}

TEST_F(AvxPooling, RefusesUnderItsOwnName) {
  const LogLines log;
  EXPECT_EQ(ZEM_FAILED, TryLayer(Pooling(2, {}, Noise(1, 3, 2, 2), true), ZEMRUNNINGMODE_AVX));
  EXPECT_TRUE(log.Has(" unsupported pooling type:2"));
  // The shorter tag is also the start of the longer one, so equal counts mean that no line came
  // under the plain name.
  EXPECT_EQ(log.Count("zem.ZEMPooling"), log.Count("zem.ZEMPoolingAVX"));
}

TEST_F(AvxPooling, CodesOfEveryChannelInClippedWindows) {
  const PoolingKernelParam param = {false, 3, 2, 2, 1};
  const int left = 4, top = 1;  // the first column of windows is empty
  for (const int channels : {3, 12, 24, 32, 62, 68}) {
    // Pixels are padded to a multiple of 4 bytes: 3 channels take 4, and 62 take 64.
    const int pixel = (channels + 3) / 4 * 4;
    const auto view = [&](int h, int w, std::vector<uint8_t>& codes) {
      // Only points into the vector, which must outlive it and keep its size. Strides are in
      // bytes, one for each code.
      ZEMBuffNhwc4UInt8Proxy made{{2, channels, h, w}};
      made.pixel_stride = pixel;
      made.row_stride = w * pixel;
      made.batch_stride = h * w * pixel;
      made.data = codes.data();
      return made;
    };
    // The output starts at 255, so that bytes left unwritten show.
    std::vector<uint8_t> in, out(2 * 5 * 6 * pixel, 255), expected;
    for (const float value : Noise(2, 4, 7, pixel).values) in.push_back(127.5f + 127.5f * value);
    for (size_t i = 0; i < out.size(); ++i) {
      // Takes the place apart into batch, row, column and channel: with 4 bytes in a pixel, 125 is
      // channel 1 of column 1 in row 0 of the second picture. The padding channels are checked
      // like the others.
      const int ch = i % pixel, x = i / pixel % 6, y = i / pixel / 6 % 5, b = i / pixel / 30;
      uint8_t largest = 0;
      for (int k = 0; k < 6; ++k) {
        const int row = y - top + k / 3, column = 2 * x - left + k % 3;
        if (row < 0 || row >= 4 || column < 0 || column >= 7) continue;
        largest = std::max(largest, in[((b * 4 + row) * 7 + column) * pixel + ch]);
      }
      expected.push_back(largest);
    }
    // Two bands make up the 5 rows, the later one first, so neither may rely on the other or write
    // into its rows.
    for (const Band rows : {Band{2, 5}, Band{0, 2}}) {
      MaxPoolNhwc4UInt8AVX2(param, view(4, 7, in), view(5, 6, out), left, top, rows);
    }
    EXPECT_EQ(expected, out) << channels;
  }
}

}  // namespace
}  // namespace zem::test
