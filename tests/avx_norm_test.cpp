/*
 * Runs InstanceNorm, GroupNorm and LayerNorm as single-layer cases and holds their AVX results
 * against the plain mode, against outputs worked out by hand and against their own results with 5
 * threads. NormsOf makes the rows of several tests from one input blob; the tests differ in size,
 * padding, weights and tolerance. The last test swaps in a blob that the rows do not describe and
 * looks for the layer's own tag in the log.
 */
#include <cmath>

#include <gtest/gtest.h>

#include "tests/avx_support.h"

namespace zem::test {
namespace {

using AvxNorms = AvxTest;

LayerCase InstanceNorm(const Blob& in, const std::string& gamma_and_beta,
                       const std::string& more = "") {
  return {"InstanceNorm",
          "",
          {in},
          {},
          gamma_and_beta,
          R"({"has_gamma": 1, "has_beta": 1, "output_channel_cnt": )" + std::to_string(in.c) +
              more + "}"};
}

// Every kind of set and of weights, for 6 channels.
std::vector<LayerCase> NormsOf(const Blob& in) {
  // Gives 2 x length floats, the gammas first and then the betas. The row without beta gets the
  // same string.
  const auto weights = [](int length) { return Floats(Noise(1, 1, 2, length, 2).values); };
  const std::string channels = R"({"output_channel_cnt": 6, )";
  std::vector<LayerCase> rows = {
      InstanceNorm(in, weights(6)),
      {"InstanceNorm", "", {in}, {}, weights(6), channels + R"("has_gamma": 1, "has_beta": 0})"},
      {"GroupNorm", "", {in}, {}, weights(6), channels + R"("group": 2})"},
  };
  // The parameter lengths for axes 1, 2 and 3: an input of 6 x 3 x 8 gives 144, 24 and 8.
  const int lengths[] = {6 * in.h * in.w, in.h * in.w, in.w};
  for (const int axis : {1, 2, 3}) {
    for (const char* affine : {"true", "false"}) {
      const int length = lengths[axis - 1];
      rows.push_back({"LayerNorm",
                      "",
                      {in},
                      {},
                      weights(length),
                      R"({"norm_axis": )" + std::to_string(axis) + R"(, "param_length": )" +
                          std::to_string(length) + R"(, "elementwise_affine": )" + affine + "}"});
    }
  }
  return rows;
}

TEST_F(AvxNorms, AgreeWithThePlainLayersWhateverThePaddingHolds) {
  for (const int width : {1, 2, 3, 4, 5, 6, 7, 8, 9, 17, 24}) {
    for (const LayerCase& row : NormsOf(Noise(2, 6, 3, width))) {
      SCOPED_TRACE(row.type + row.json + ", width " + std::to_string(width));
      const Blob plain = OutputOf(row, ZEMRUNNINGMODE_C);
      ExpectBlob(plain, OutputWithPadding(row, NAN), 1e-6);
      // Works until the end of the loop body, so the comparison above still ran with fused
      // instructions.
      const WithoutFma unfused;
      ExpectBlob(plain, OutputWithPadding(row, NAN), 1e-6);
    }
  }
}

// The plain layer counts what the parameter says.
TEST_F(AvxNorms, GroupsAreOfTheInputsChannels) {
  // The input has 4 channels though the parameter says 8, so each of the 2 groups has 2 channels:
  // 0, 1, 0, 1 has mean 0.5 and deviation 0.5, and 10, 30, 10, 30 has mean 20 and deviation 10.
  const Blob in = {1, 4, 1, 2, {0, 1, 0, 1, 10, 30, 10, 30}};
  const Blob out = {1, 4, 1, 2, {-1, 1, -1, 1, -1, 1, -1, 1}};
  ExpectBlob(out,
             OutputOf({"GroupNorm",
                       "",
                       {in},
                       {},
                       Floats({1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0}),
                       R"({"output_channel_cnt": 8, "group": 2})"},
                      ZEMRUNNINGMODE_AVX),
             1e-4);
}

TEST_F(AvxNorms, GiveTheSameBitsInBands) {
  for (const LayerCase& row : NormsOf(Noise(2, 6, 70, 77))) {
    SCOPED_TRACE(row.type + row.json);
    ExpectBlob(OutputOf(row, ZEMRUNNINGMODE_AVX), OutputOf(row, ZEMRUNNINGMODE_AVX, 5), 0);
  }
}

TEST_F(AvxNorms, GiveBetaForATinyGammaOrAFlatPlane) {
  const Blob halves = {1, 1, 101, 101, std::vector(101 * 101, 0.5f)};
  const Blob flat = {1, 1, 101, 101, std::vector(101 * 101, 0.3f)};
  // A gamma of 1e-41 is lost when 0.5 is added. In the flat plane eps is 0, so a mean that is off
  // by one rounding would show.
  for (const LayerCase& row : {InstanceNorm(Noise(1, 1, 101, 101), Floats({1e-41f, 0.5f})),
                               InstanceNorm(flat, Floats({2, 0.5f}), R"(, "eps": 0)")}) {
    ExpectBlob(halves, OutputOf(row, ZEMRUNNINGMODE_AVX), 0);
  }
}

TEST_F(AvxNorms, StayRightOnALargePlaneOfLittleContrast) {
  Blob in = Noise(1, 1, 400, 500);
  // The 200,000 values sum to about 1.2e8, where floats stand 8 apart, while the contrast is near
  // 0.01.
  for (float& value : in.values) value = 600 + value / 100;
  for (const float first : {600.0f, 0.0f, 1e6f}) {  // sums are taken from there
    in.values[0] = first;
    const LayerCase row = InstanceNorm(in, Floats({1, 0}), R"(, "eps": 0)");
    ExpectBlob(OutputOf(row, ZEMRUNNINGMODE_C), OutputOf(row, ZEMRUNNINGMODE_AVX), 1e-6);
  }
}

TEST_F(AvxNorms, RefuseUnderTheirOwnNames) {
  for (LayerCase row : NormsOf(Noise(1, 6, 2, 2))) {
    if (row.json.find("false") != std::string::npos) continue;
    // The row still describes 6 channels of 2 x 2.
    row.inputs = {Noise(1, 9, 2, 3)};
    const LogLines log;
    EXPECT_EQ(ZEM_FAILED, TryLayer(row, ZEMRUNNINGMODE_AVX));
    EXPECT_TRUE(log.Has("zem.ZEM" + row.type + "AVX")) << row.type;
  }
}

}  // namespace
}  // namespace zem::test
