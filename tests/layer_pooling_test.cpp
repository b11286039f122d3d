/*
 * Checks maximum and average pooling. Plain windows are compared with a literal loop at a
 * tolerance of 0, while borders, global pooling and rounding of the output size have worked-out
 * results. The text parameters are the type (0 for the maximum, 1 for the average), the kernel,
 * the stride, the pad and the switch for global pooling. JSON can also set each side separately.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cfloat>

#include "tests/net_harness.h"

namespace zem::test {
namespace {

// Knows no border and drops a last window that is only partly filled: 13 rows with kernel 5 and
// stride 3 give (13 - 5) / 3 + 1 = 3. The sum is a float taken row by row, and since the results
// must agree bit for bit, that order matters.
Blob Literal(const Blob& in, int kernel, int stride, bool average) {
  Blob out = {in.n, in.c, (in.h - kernel) / stride + 1, (in.w - kernel) / stride + 1, {}};
  for (int plane = 0; plane < in.n * in.c; ++plane) {
    for (int y = 0; y < out.h; ++y) {
      for (int x = 0; x < out.w; ++x) {
        float largest = -FLT_MAX;
        float sum = 0;
        for (int i = 0; i < kernel * kernel; ++i) {
          const int row = y * stride + i / kernel;
          const float value = in.values[(plane * in.h + row) * in.w + x * stride + i % kernel];
          largest = std::max(largest, value);
          sum += value;
        }
        out.values.push_back(average ? sum / (kernel * kernel) : largest);
      }
    }
  }
  return out;
}

TEST(Pooling, GivesTheBitsOfTheLiteralLoop) {
  const Blob input = Noise(2, 3, 13, 37);
  std::vector<LayerCase> rows;
  for (const int kernel : {1, 2, 3, 5}) {
    for (const int stride : {1, 2, 3}) {
      const std::string window = " " + std::to_string(kernel) + " " + std::to_string(stride);
      rows.push_back(
          {"Pooling", "0" + window + " 0 0", {input}, {Literal(input, kernel, stride, false)}});
      rows.push_back(
          {"Pooling", "1" + window + " 0 0", {input}, {Literal(input, kernel, stride, true)}});
    }
  }
  CheckLayers(rows, 0);
}

TEST(Pooling, HandlesBordersAndWholePlanes) {
  const Blob negative = {1, 1, 2, 3, {-1, -2, -3, -4, -5, -6}};
  const Blob nines = {1, 1, 3, 3, std::vector<float>(9, 9)};
  const Blob planes = {2, 2, 1, 3, {1, 2, 6, -1, -2, -3, 0, 0, 3, 5, 5, 5}};
  // In the first row the top right window holds two border cells over -2 and -3, and its maximum
  // is -2, not 0. A corner window of the nines covers four of them and five border cells, so its
  // average is 4 * 9 / 9 = 4. Global pooling accepts a kernel and a stride of 0.
  CheckLayers({
      // The border never wins, but it counts in an average.
      {"Pooling",
       "0 2 2 1 0",
       {negative},
       {{1, 1, 2, 2, {-1, -2, -4, -5}}},
       "",
       R"({"pooling_type": 0, "kernel_size": 2, "stride": 2, "pad": 1, "global_pooling": 2})"},
      {"Pooling", "1 3 1 1 0", {nines}, {{1, 1, 3, 3, {4, 6, 4, 6, 9, 6, 4, 6, 4}}}},
      {"Pooling", "0 0 0 0 1", {planes}, {{2, 2, 1, 1, {6, -1, 3, 5}}}},
      {"Pooling", "1 0 0 0 1", {planes}, {{2, 2, 1, 1, {3, -2, 1, 5}}}},
      // Sides of their own, and a border at the bottom only.
      {"Pooling",
       "1 1 1 0 0",
       {negative},
       {negative},
       "",
       R"({"pooling_type": 1, "kernel_w": 1, "kernel_h": 1, "stride_w": 1, "stride_h": 1,
           "pad_h_begin": 0, "pad_w_begin": 0, "pad_h_end": 0, "pad_w_end": 0, "global_pooling": 0})"},
  });
  const Net net = {R"({"layer_cnt": 2, "layer_info": [{"layer_type": "Input", "layer_name": "i",
      "input_blob_cnt": 0, "output_blob_cnt": 1, "input_blobs": [], "output_blobs": ["in"]},
      {"layer_type": "Pooling", "layer_name": "p",
      "input_blob_cnt": 1, "output_blob_cnt": 1, "input_blobs": ["in"], "output_blobs": ["out"],
      "layer_param": {"pooling_type": 1, "kernel_w": 3, "kernel_h": 2, "stride_w": 1, "stride_h": 1,
      "pad_h_begin": 0, "pad_w_begin": 0, "pad_h_end": 1, "pad_w_end": 0, "global_pooling": 0}}]})",
                   {"in"},
                   {"out"}};
  std::vector<Blob> outputs;
  ASSERT_EQ(ZEM_OK, RunNet(net, {negative}, outputs));
  // The second window holds the last row and the border below it: (-4 - 5 - 6) / 6 = -2.5. A
  // border on top would make the first result -1 instead of -3.5.
  ExpectBlob({1, 1, 2, 1, {-3.5, -2.5}}, outputs[0]);
}

// One training tool has an output for a last window that is only partly filled: its missing rows
// and columns repeat the last ones.
TEST(Pooling, AveragesLargePlanes) {
  for (const TestedMode& tested : TestedModes()) {
    if (!tested.IsSupported()) continue;
    const Blob flat{1, 1, 1080, 1920, std::vector<float>(1080 * 1920, 0.3f)};
    std::vector<Blob> mean;
    ASSERT_EQ(ZEM_OK,
              RunNet(NetOf({"Pooling", "1 1 1 0 1", {flat}, {}}, tested.mode), {flat}, mean));
    // The sum is about 622080, where floats lie 0.0625 apart. Adding 0.3 to such a float would
    // really add 0.3125, so one running float sum would miss the mean.
    EXPECT_NEAR(0.3, mean[0].values[0], std::max(1e-4, tested.tolerance)) << tested.mode;
  }
}

TEST(Pooling, RoundsAsTheTrainingToolDoes) {
  // Tool 2 rounds the number of windows down and tool 3 rounds it up. A 5 x 5 input with kernel 2
  // and stride 2 ends at row 3, column 3 with the former, which is 3 * 5 + 3 = 18, and at the last
  // value, 24, with the latter.
  const struct {
    const char* params;
    int width, height;
    ZEMTrainingTool_ tool;
    int out_width, out_height;
    float last;  // of inputs that count up
  } cases[] = {
      {"0 2 2 0 0", 5, 5, 2, 2, 2, 18},
      {"0 2 2 0 0", 5, 5, 3, 3, 3, 24},
      {"0 2 2 0 0", 5, 4, 3, 3, 2, 19},
      {"1 2 3 0 0", 6, 6, 3, 3, 3, 35},  // the last window lies wholly behind the edge
      {"0 3 2 1 0", 6, 6, 3, 4, 4, 35},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.params) + ", tool " + std::to_string(c.tool));
    Blob input = {1, 1, c.height, c.width, {}};
    for (int i = 0; i < c.height * c.width; ++i) input.values.push_back(i);
    Net net = {std::string("Input i 0 1 in\nPooling p 1 1 in out ") + c.params, {"in"}, {"out"}};
    net.training_tool = c.tool;
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, RunNet(net, {input}, outputs));
    EXPECT_EQ(c.out_width, outputs[0].w);
    EXPECT_EQ(c.out_height, outputs[0].h);
    EXPECT_EQ(c.last, outputs[0].values.back());
  }
}

TEST(Pooling, TakesANegativePadForNone) {
  const Blob in = {1, 1, 2, 2, {1, 2, 3, 6}};
  // In the last row just the 1 at the right end counts. The width grows to 3, and the second
  // window is (2 + 6 + 0 + 0) / 4 = 2.
  CheckLayers({
      {"Pooling", "1 2 1 -1 0", {in}, {{1, 1, 1, 1, {3}}}},
      {"Pooling", "1 0 0 -1 1", {in}, {{1, 1, 1, 1, {3}}}},
      {"Pooling",
       "",
       {in},
       {{1, 1, 1, 2, {3, 2}}},
       "",
       R"({"pooling_type": 1, "kernel_size": 2, "stride": 1, "global_pooling": 0,
           "pad_h_begin": -1, "pad_w_begin": -2, "pad_h_end": -3, "pad_w_end": 1})"},
  });
}

TEST(Pooling, RefusesWhatDoesNotFit) {
  const Blob input = Noise(1, 1, 3, 3);
  // A kernel of 3 just fits the 3 x 3 input. The largest int is a valid stride, as (3 - 2) /
  // stride + 1 is still one window. Type 2 is refused with and without global pooling.
  const struct {
    const char* params;
    ZEMErrorCode_ code;
  } cases[] = {
      {"0 3 2 0 0", ZEM_OK},           {"0 4 2 0 0", ZEM_FAILED},
      {"2 2 1 0 0", ZEM_FAILED},       {"2 2 1 0 1", ZEM_FAILED},
      {"0 0 1 0 0", ZEM_PARAM_FAILED}, {"0 2 0 0 0", ZEM_PARAM_FAILED},
      {"0 2 2147483647 0 0", ZEM_OK},  {"0 2 1 0", ZEM_PARAM_FAILED},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({"Pooling", c.params, {input}, {}})) << c.params;
  }
}

}  // namespace
}  // namespace zem::test
