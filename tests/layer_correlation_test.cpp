/*
 * Compares a Correlation layer with a slow, direct computation and checks which parameters and
 * inputs it refuses. Correlated compares a patch of the first picture with shifted patches of the
 * second, one output channel for each shift, and its blobs become the expected outputs that go to
 * CheckLayers. Params serves both sides: its text goes to the layer, its numbers to the reference.
 * The other tests build nets or single layers by hand and look at the middle channel or at the
 * error code.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/net_harness.h"

namespace zem::test {
namespace {

// The fields stand in the order in which the layer reads them from its text, so text() must keep
// that order too.
struct Params {
  int multiply, kernel, displacement, pad, stride1, stride2;

  std::string text() const {
    std::string text;
    for (const int value : {multiply, kernel, displacement, pad, stride1, stride2}) {
      text += std::to_string(value) + " ";
    }
    return text;
  }
};

// Outside a picture everything is 0.
float At(const Blob& blob, int b, int ch, int y, int x) {
  const bool inside = y >= 0 && y < blob.h && x >= 0 && x < blob.w;
  return inside ? blob.values[((b * blob.c + ch) * blob.h + y) * blob.w + x] : 0;
}

// The index i runs through batch, channel, row and column in the blob's own order, so that
// push_back puts each value in its place. A displacement of 4 in steps of 2 gives reach 2, across
// 5 and 25 channels.
Blob Correlated(const Blob& first, const Blob& second, const Params& p, int h, int w) {
  const int reach = p.displacement / p.stride2;
  const int across = 2 * reach + 1;
  Blob out = {first.n, across * across, h, w, {}};
  for (int i = 0; i < out.n * out.c * h * w; ++i) {
    const int b = i / (out.c * h * w);
    const int displacement = i / (h * w) % out.c;
    // Channel 7 of those 25 lies at 7 / 5 - 2 = -1 steps down and 7 % 5 - 2 = 0 to the right,
    // which is a shift of -2 rows.
    const int down = (displacement / across - reach) * p.stride2;
    const int right = (displacement % across - reach) * p.stride2;
    const int top = i / w % h * p.stride1 + p.displacement - p.pad;
    const int left = i % w * p.stride1 + p.displacement - p.pad;
    float sum = 0;
    for (int y = top; y < top + p.kernel; ++y) {
      for (int x = left; x < left + p.kernel; ++x) {
        for (int ch = 0; ch < first.c; ++ch) {
          const float a = At(first, b, ch, y, x);
          const float c = At(second, b, ch, y + down, x + right);
          sum += p.multiply == 1 ? a * c : std::fabs(a - c);
        }
      }
    }
    // Places outside the picture count in the divisor as well, so patches at the edge come out
    // weaker.
    out.values.push_back(sum / (p.kernel * p.kernel * first.c));
  }
  return out;
}

TEST(Correlation, ComparesPatches) {
  const Blob first = Noise(2, 3, 9, 13, 1);
  const Blob second = Noise(2, 3, 9, 13, 2);
  const struct {
    Params params;
    int h, w;
  } cases[] = {
      {{1, 1, 4, 4, 1, 2}, 9, 13}, {{0, 1, 4, 4, 1, 2}, 9, 13}, {{1, 3, 2, 3, 1, 1}, 9, 13},
      {{1, 3, 2, 3, 2, 1}, 5, 7},  {{0, 2, 1, 1, 1, 1}, 9, 13},  // patches reach over the edge
      {{1, 2, 1, 0, 3, 1}, 3, 4},  {{1, 1, 2, -1, 1, 3}, 3, 7},
  };
  std::vector<LayerCase> rows;
  for (const auto& c : cases) {
    Params params = c.params;
    // The layer's text keeps a negative pad, but patches start as if it were 0. The last case
    // still loses rows to it: 9 - 2 * 1 - 2 * 2 = 3, the first of them at row 2.
    params.pad = std::max(params.pad, 0);
    rows.push_back({"Correlation",
                    c.params.text(),
                    {first, second},
                    {Correlated(first, second, params, c.h, c.w)}});
  }
  rows[0].json = R"({"corr_multiply": 1, "kernel_size": 1, "max_displacement": 4, "pad_size": 4,
                     "stride1": 1, "stride2": 2})";
  // Copied after the JSON is set, so that this row with a third input carries both forms of the
  // parameters.
  rows.push_back(rows[0]);
  rows.back().inputs.push_back(first);  // not compared
  CheckLayers(rows, 0);
}

TEST(Correlation, FindsNoDisplacementBetweenEqualPictures) {
  const Blob picture = Noise(1, 8, 16, 16);
  for (const int multiply : {0, 1}) {
    std::vector<Blob> outputs;
    const Net net = {"Input a 0 1 a\nInput b 0 1 b\nCorrelation c 2 1 a b out " +
                         std::to_string(multiply) + " 1 4 4 1 2",
                     {"a", "b"},
                     {"out"}};
    ASSERT_EQ(ZEM_OK, RunNet(net, {picture, picture}, outputs));
    ASSERT_EQ(25, outputs[0].c);
    for (int i = 0; i < 256; ++i) {
      float squares = 0;
      for (int ch = 0; ch < 8; ++ch) squares += std::pow(picture.values[ch * 256 + i], 2.0f);
      // Channel 12 is the middle one of 25, the shift by nothing. Equal patches differ by 0 there,
      // or give the mean of the squares over 8 channels when multiplied.
      ASSERT_FLOAT_EQ(multiply * squares / 8, outputs[0].values[12 * 256 + i]);
    }
  }
}

TEST(Correlation, RefusesWhatDoesNotFit) {
  const Blob picture = Noise(1, 3, 8, 8);
  const struct {
    const char* params;
    Blob second;
    ZEMErrorCode_ code;
  } cases[] = {
      {"1 1 3 0 1 1", picture, ZEM_OK},
      {"1 1 4 0 1 1", picture, ZEM_FAILED},  // nothing left between the displacements
      {"1 1 1 1 1 1", Noise(1, 4, 8, 8), ZEM_FAILED},
      {"1 1 1 1 1 1", Noise(1, 3, 9, 8), ZEM_FAILED},
      {"1 1 1 1 1 1", Noise(1, 3, 8, 7), ZEM_FAILED},
      {"1 1 1 1 1 1", Noise(2, 3, 8, 8), ZEM_FAILED},
      {"1 1 1 2147483647 1 1", picture, ZEM_FAILED},
      {"1 1 2147483647 2147483647 1 1", picture, ZEM_PARAM_FAILED},
      {"1 0 1 1 1 1", picture, ZEM_PARAM_FAILED},
      {"1 1 -1 1 1 1", picture, ZEM_PARAM_FAILED},
      {"1 1 1 1 0 1", picture, ZEM_PARAM_FAILED},
      {"1 1 1 1 1 0", picture, ZEM_PARAM_FAILED},
      {"1 1 1 1 1", picture, ZEM_PARAM_FAILED},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({"Correlation", c.params, {picture, c.second}, {}})) << c.params;
  }
}

// The strides keep the output small, so that only the border is too large.
TEST(Correlation, PlansNoBorderBeyondTheLargestNumber) {
  const Blob in = Noise(1, 1, 4, 4);
  const Net net = NetOf({"Correlation", "1 2 0 2147483647 2147483647 1", {in, in}, {}});
  const Context ctx;
  EXPECT_EQ(ZEM_FAILED, Engine(ctx, net, {in, in}).create_code());
}

}  // namespace
}  // namespace zem::test
