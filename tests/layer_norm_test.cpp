/*
 * Checks ReduceMean, InstanceNorm, GroupNorm, LayerNorm, CplxBN and CumLN. Expected values are
 * either written out or come from two plain reference loops, one for sets of fixed size and one
 * for sets that grow step by step. Tables of rows go through CheckLayers for values and through
 * TryLayer for error codes. CumLN keeps its sums from call to call, so its stream tests run one
 * Engine repeatedly and depend on the order of the calls.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "tests/net_harness.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

TEST(ReduceMean, KeepsTheAxesThatItWasTakenOver) {
  const Blob input = {2, 2, 2, 3, {1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12,
                                   -1, -2, -3, -4, -5, -6, -7, -8, -9, 0,  0,  0}};
  const auto axes = [](const char* list) { return std::string(R"({"axes": )") + list + "}"; };
  // A reduced axis stays in the shape with length 1. The first result is (1 + 7) / 2 = 4 over axis
  // 1, (1 + 4) / 2 = 2.5 over axis 2 and (1 + 2 + 3) / 3 = 2 over axis 3. The text "7" without
  // JSON gives the same as axes 2 and 3.
  CheckLayers({
      {"ReduceMean", "", {input}, {{2, 2, 1, 1, {3.5, 9.5, -3.5, -4}}}, "", axes("[2, 3]")},
      {"ReduceMean", "7", {input}, {{2, 2, 1, 1, {3.5, 9.5, -3.5, -4}}}},
      {"ReduceMean",
       "",
       {input},
       {{2, 1, 2, 3, {4, 5, 6, 7, 8, 9, -4, -5, -6, -2, -2.5, -3}}},
       "",
       axes("[1]")},
      {"ReduceMean",
       "",
       {input},
       {{2, 2, 1, 3, {2.5, 3.5, 4.5, 8.5, 9.5, 10.5, -2.5, -3.5, -4.5, -3.5, -4, -4.5}}},
       "",
       axes("[2]")},
      {"ReduceMean", "", {input}, {{2, 2, 2, 1, {2, 5, 8, 11, -2, -5, -8, 0}}}, "", axes("[3]")},
  });
  // Refused are a descending pair, the batch axis, a bare number, a decimal, an empty list and
  // three axes at once.
  for (const char* list : {"[3, 2]", "[0]", "2", "[2.0]", "[]", "[1, 2, 3]"}) {
    EXPECT_EQ(ZEM_PARAM_FAILED, TryLayer({"ReduceMean", "", {input}, {}, "", axes(list)})) << list;
  }
}

// Every `size` values share a mean and a variance; value i is then multiplied by gamma(i) and
// beta(i) is added.
Blob Normalised(const Blob& in, size_t size, const std::function<double(size_t)>& gamma,
                const std::function<double(size_t)>& beta) {
  Blob out = in;
  // The number of values must be a multiple of size, since the inner loops run to first + size
  // without checking the end.
  for (size_t first = 0; first < in.values.size(); first += size) {
    double mean = 0;
    double variance = 0;
    for (size_t i = first; i < first + size; ++i) mean += in.values[i] / size;
    for (size_t i = first; i < first + size; ++i) {
      variance += (in.values[i] - mean) * (in.values[i] - mean) / size;
    }
    for (size_t i = first; i < first + size; ++i) {
      // The 1e-5 keeps a flat set from dividing by zero. gamma and beta get the position in the
      // whole blob, not in the set, and must wrap it themselves.
      out.values[i] = (in.values[i] - mean) / std::sqrt(variance + 1e-5) * gamma(i) + beta(i);
    }
  }
  return out;
}

TEST(NormLayers, NormaliseTheirSets) {
  const Blob in = Noise(2, 6, 5, 11);
  const size_t row = 11;
  const size_t plane = 5 * row;
  const size_t picture = 6 * plane;
  const std::vector<float> gamma = Noise(1, 1, 1, picture, 2).values;
  const std::vector<float> beta = Noise(1, 1, 1, picture, 3).values;
  // The factors of a position that is counted in steps of `step` and repeats after `count`.
  const auto factor = [](const std::vector<float>& list, size_t step, size_t count) {
    // With step 55 and count 6, position 60 takes factor 60 / 55 = 1, that of channel 1, and
    // position 330, where the second picture starts, takes 6 % 6 = 0. The list is held by
    // reference, so it must outlive the returned function.
    return [&list, step, count](size_t i) { return list[i / step % count]; };
  };
  const auto one = [](size_t) { return 1; };
  const auto zero = [](size_t) { return 0; };
  const auto weights = [&](size_t count) {
    return Floats({gamma.begin(), gamma.begin() + count}) +
           Floats({beta.begin(), beta.begin() + count});
  };
  const std::string channels = R"({"output_channel_cnt": 6, )";
  const auto layer_norm = [](int axis, size_t length) {
    return R"({"elementwise_affine": )" + std::string(length > 0 ? "true" : "false") +
           R"(, "param_length": )" + std::to_string(length) + R"(, "norm_axis": )" +
           std::to_string(axis) + "}";
  };
  // The first row has mean 2.5 and variance 1.25, and its JSON form adds 1e-5: -1.5 /
  // sqrt(1.25001) = -1.3416354. Where has_gamma is 0, beta is read from the front of the weights,
  // so the expected offsets come from the gamma list. Two groups of six channels make sets of
  // three planes. A LayerNorm set spans the norm axis and those after it, 330, 55 or 11 values
  // here, with a factor for each value instead of each channel.
  CheckLayers({
      {"InstanceNorm",
       "",
       {{1, 1, 2, 2, {1, 2, 3, 4}}},
       {{1, 1, 2, 2, {-1.3416354, -0.44721180, 0.44721180, 1.3416354}}},
       "",
       R"({"output_channel_cnt": 0, "has_gamma": 0, "has_beta": 0})"},
      // A text line adds nothing to the variance, however small that is.
      {"InstanceNorm",
       "",
       {{1, 1, 2, 2, {0.001, 0.002, 0.003, 0.004}}},
       {{1, 1, 2, 2, {-1.3416408, -0.44721360, 0.44721360, 1.3416408}}}},
      {"InstanceNorm", "", {{1, 1, 1, 3, {7, 7, 7}}}, {{1, 1, 1, 3, {0, 0, 0}}}},
      {"InstanceNorm",
       "",
       {in},
       {Normalised(in, plane, factor(gamma, plane, 6), factor(beta, plane, 6))},
       weights(6),
       channels + R"("has_gamma": 1, "has_beta": 1})"},
      {"InstanceNorm",
       "",
       {in},
       {Normalised(in, plane, one, factor(gamma, plane, 6))},
       weights(6),
       channels + R"("has_gamma": 0, "has_beta": 1})"},
      {"GroupNorm",
       "",
       {in},
       {Normalised(in, 3 * plane, factor(gamma, plane, 6), factor(beta, plane, 6))},
       weights(6),
       channels + R"("group": 2})"},
      {"LayerNorm", "", {in}, {Normalised(in, picture, one, zero)}, "", layer_norm(1, 0)},
      {"LayerNorm", "", {in}, {Normalised(in, plane, one, zero)}, "", layer_norm(2, 0)},
      {"LayerNorm", "", {in}, {Normalised(in, row, one, zero)}, "", layer_norm(3, 0)},
      {"LayerNorm",
       "",
       {in},
       {Normalised(in, picture, factor(gamma, 1, picture), factor(beta, 1, picture))},
       weights(picture),
       layer_norm(1, picture)},
      {"LayerNorm",
       "",
       {in},
       {Normalised(in, plane, factor(gamma, 1, plane), factor(beta, 1, plane))},
       weights(plane),
       layer_norm(2, plane)},
      {"LayerNorm",
       "",
       {in},
       {Normalised(in, row, factor(gamma, 1, row), factor(beta, 1, row))},
       weights(row),
       layer_norm(3, row)},
  });
}

// Runs a lone InstanceNorm without factors and with an eps of 0, so that no added term hides a
// rounding error in the variance. at(0) throws if the run left no output.
Blob InstanceNormOf(const Blob& in) {
  constexpr char kParams[] =
      R"({"output_channel_cnt": 1, "has_gamma": 0, "has_beta": 0, "eps": 0})";
  std::vector<Blob> outputs;
  EXPECT_EQ(ZEM_OK, RunNet(NetOf({"InstanceNorm", "", {in}, {}, "", kParams}), {in}, outputs));
  return outputs.at(0);
}

// The mean of equal values must be that value: what it misses by is blown up to 1.
TEST(NormLayers, GiveZeroForAFlatPlane) {
  for (const int side : {3, 101}) {
    const Blob zeros = {1, 1, side, side, std::vector<float>(side * side)};
    ExpectBlob(zeros, InstanceNormOf({1, 1, side, side, std::vector(side * side, 0.3f)}), 0);
  }
}

TEST(NormLayers, StayRightOnALargePlaneOfLittleContrast) {
  Blob in = {1, 1, 400, 500, {}};
  Blob expected = in;
  for (int i = 0; i < in.h * in.w; ++i) {
    // The mean is 0.6 and the values lie 0.01 from it, so the variance is just 0.0001 and the
    // results are 1 and -1.
    in.values.push_back(i % 2 ? 0.61f : 0.59f);
    expected.values.push_back(i % 2 ? 1 : -1);
  }
  ExpectBlob(expected, InstanceNormOf(in));
}

TEST(NormLayers, RefuseWhatDoesNotFit) {
  const Blob in = Noise(1, 6, 2, 2);
  const std::string weights = Floats(std::vector<float>(100));
  // The input has 6 channels of 2 x 2, so LayerNorm needs 4 factors for axis 2 and 24 for axis 1.
  // CplxBN takes two channels and six weights per unit of middle_num: 3 fits, while 20 would need
  // 120 of the 100 floats, as would 60 gammas with 60 betas.
  const struct {
    const char* type;
    const char* json;
    ZEMErrorCode_ code;
  } cases[] = {
      {"InstanceNorm", R"({"output_channel_cnt": 5, "has_gamma": 1, "has_beta": 0})", ZEM_FAILED},
      {"InstanceNorm", R"({"output_channel_cnt": 6, "has_gamma": 1})", ZEM_PARAM_FAILED},
      {"InstanceNorm", R"({"output_channel_cnt": -1, "has_gamma": 1, "has_beta": 0})",
       ZEM_PARAM_FAILED},
      {"InstanceNorm", R"({"output_channel_cnt": 60, "has_gamma": 1, "has_beta": 1})",
       ZEM_MODEL_FILE_FAILED},
      {"GroupNorm", R"({"output_channel_cnt": 6, "group": 0})", ZEM_PARAM_FAILED},
      {"GroupNorm", R"({"output_channel_cnt": 6, "group": 7})", ZEM_FAILED},
      {"GroupNorm", R"({"output_channel_cnt": 8, "group": 2})", ZEM_FAILED},
      {"GroupNorm", R"({"output_channel_cnt": 3, "group": 1})", ZEM_FAILED},
      {"LayerNorm", R"({"elementwise_affine": 1, "param_length": 3, "norm_axis": 2})", ZEM_FAILED},
      {"LayerNorm", R"({"elementwise_affine": 1, "param_length": 4, "norm_axis": 1})", ZEM_FAILED},
      {"LayerNorm", R"({"elementwise_affine": 0, "param_length": 0, "norm_axis": 0})",
       ZEM_NOT_SUPPORTED},
      {"LayerNorm", R"({"elementwise_affine": 0, "param_length": 0, "norm_axis": 4})",
       ZEM_NOT_SUPPORTED},
      {"LayerNorm", R"({"param_length": 0, "norm_axis": 1})", ZEM_PARAM_FAILED},
      {"CplxBN", R"({"middle_num": 3})", ZEM_OK},
      {"CplxBN", R"({"middle_num": 2})", ZEM_FAILED},
      {"CplxBN", R"({"middle_num": 4})", ZEM_FAILED},
      {"CplxBN", R"({"middle_num": 20})", ZEM_MODEL_FILE_FAILED},
      {"CplxBN", "{}", ZEM_PARAM_FAILED},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({c.type, "", {in}, {}, weights, c.json})) << c.type << c.json;
  }
  // Without parameters, as text lines leave them.
  EXPECT_EQ(ZEM_FAILED, TryLayer({"GroupNorm", "", {in}, {}}));
  EXPECT_EQ(ZEM_NOT_SUPPORTED, TryLayer({"LayerNorm", "", {in}, {}}));
  EXPECT_EQ(ZEM_PARAM_FAILED, TryLayer({"CplxBN", "3", {in}, {}, weights}));
}

// The weights are a 2 x 2 matrix by rows and two offsets, applied to each picture's pair of
// channels: 1 * 2 + 10 * 3 + 0.5 = 32.5 and 1 * 5 + 10 * 7 + 0.25 = 75.25.
TEST(CplxBN, MultipliesComplexValues) {
  CheckLayers({{"CplxBN",
                "",
                {{2, 2, 1, 1, {1, 10, 2, 20}}},
                {{2, 2, 1, 1, {32.5, 75.25, 64.5, 150.25}}},
                Floats({2, 3, 5, 7, 0.5, 0.25}),
                R"({"middle_num": 1})"}});
}

// Each step is normalised by all values up to its end. `step_of` tells a value's step.
Blob NormalisedSoFar(const Blob& in, const std::function<int(int y, int x)>& step_of) {
  Blob out = in;
  const int plane = in.h * in.w;
  // The loops cover the channels but not in.n, so the input must be a single picture.
  for (int i = 0; i < in.c * plane; ++i) {
    const int step = step_of(i % plane / in.w, i % in.w);
    double count = 0;
    double sum = 0;
    double squares = 0;
    for (int k = 0; k < in.c * plane; ++k) {
      // Values of the same step count too, in whichever channel they lie.
      if (step_of(k % plane / in.w, k % in.w) > step) continue;
      const double value = in.values[k];
      ++count;
      sum += value;
      squares += value * value;
    }
    const double mean = sum / count;
    out.values[i] = (in.values[i] - mean) / std::sqrt(squares / count - mean * mean + 1e-5);
  }
  return out;
}

std::string CumLNParams(int axis, const char* reduced) {
  return R"({"CumSum_axis": )" + std::to_string(axis) + R"(, "ReduceSum_axes": )" + reduced + "}";
}

TEST(CumLN, NormalisesByAllValuesSoFar) {
  const Blob in = Noise(1, 3, 4, 9);
  const Blob by_row = NormalisedSoFar(in, [](int y, int) { return y; });
  const Blob by_column = NormalisedSoFar(in, [](int, int x) { return x; });
  const Blob by_position = NormalisedSoFar(in, [&](int y, int x) { return y * in.w + x; });
  // The axes that are reduced are summed within a step. Reducing channels and columns leaves a
  // step per row, and reducing channels and rows leaves one per column. With just the channels
  // reduced, each position is a step, counted row by row, whether CumSum_axis is 2 or 3.
  CheckLayers({{"CumLN", "", {in}, {by_row}, "", CumLNParams(2, "[1, 3]")},
               {"CumLN", "", {in}, {by_column}, "", CumLNParams(3, "[1, 2]")},
               {"CumLN", "", {in}, {by_position}, "", CumLNParams(2, "[1]")},
               {"CumLN", "", {in}, {by_position}, "", CumLNParams(3, "[1]")}},
              1e-4);
}

TEST(CumLN, ContinuesFromCallToCall) {
  const Blob whole = Noise(1, 1, 6, 5);
  const Blob top = {1, 1, 3, 5, {whole.values.begin(), whole.values.begin() + 15}};
  const Blob bottom = {1, 1, 3, 5, {whole.values.begin() + 15, whole.values.end()}};
  const Net net = NetOf({"CumLN", "", {top}, {}, "", CumLNParams(2, "[1, 3]")});
  std::vector<Blob> expected;
  ASSERT_EQ(ZEM_OK, RunNet(net, {whole}, expected));

  const Context ctx;
  // One engine serves both calls, because the sums of the first three rows are needed for the
  // fourth.
  Engine engine(ctx, net, {top});
  std::vector<Blob> first;
  std::vector<Blob> second;
  ASSERT_EQ(ZEM_OK, engine.Run({top}, first));
  ASSERT_EQ(ZEM_OK, engine.Run({bottom}, second));
  first[0].values.insert(first[0].values.end(), second[0].values.begin(), second[0].values.end());
  EXPECT_EQ(expected[0].values, first[0].values);
}

// Levels in decibels: far from 0 and close to each other.
TEST(CumLN, StaysRightInALongStream) {
  Blob in = {1, 1, 1, 1 << 14, {}};
  for (int i = 0; i < in.w; ++i) in.values.push_back(i % 2 ? -59 : -61);
  const Context ctx;
  Engine engine(ctx, NetOf({"CumLN", "", {in}, {}, "", CumLNParams(3, "[1, 2]")}), {in});
  std::vector<Blob> outputs;
  // These are 524288 values whose squares add up to about 1.9e9. Floats of that size lie 128
  // apart, too coarse to find a variance of 1. The mean is -60, so the last value, -59, must
  // become 1.
  for (int i = 0; i < 32; ++i) ASSERT_EQ(ZEM_OK, engine.Run({in}, outputs));
  EXPECT_NEAR(1, outputs[0].values.back(), 1e-4);
}

// What then remains of the variance is rounding, which is negative half of the time.
TEST(CumLN, BearsAStreamThatNeverChanges) {
  std::vector<Blob> outputs;
  // The square of 1000.1 is about 1e6, where floats lie 0.0625 apart. An error of that size
  // outweighs an added 1e-5, and the root of a negative number is NaN.
  const Blob input = {1, 1, 1, 100, std::vector<float>(100, 1000.1f)};
  const Net net = NetOf({"CumLN", "", {input}, {}, "", CumLNParams(3, "[1]")});
  ASSERT_EQ(ZEM_OK, RunNet(net, {input}, outputs));
  for (const float value : outputs[0].values) ASSERT_TRUE(std::isfinite(value));
}

TEST(CumLN, SaysWhichAxesItCannotTake) {
  // In the rows with the inner CumSum error, the axis of the running sum is itself among the
  // reduced ones.
  const struct {
    int axis;
    const char* reduced;
    int batches;
    ZEMErrorCode_ code;
    const char* message;
  } cases[] = {
      {2, "[2]", 1, ZEM_PARAM_FAILED, "ReduceSum with axes=2, which"},
      {2, "[1, 2, 3]", 1, ZEM_PARAM_FAILED, "ReduceSum with axes number=3, which"},
      {2, "[3, 1]", 1, ZEM_PARAM_FAILED, ""},
      {2, "1", 1, ZEM_PARAM_FAILED, ""},
      {2, "[1, 2]", 1, ZEM_INVALID_ARGUMENT, "Run inner CumSum error"},
      {3, "[1, 3]", 1, ZEM_INVALID_ARGUMENT, "Run inner CumSum error"},
      {1, "[1]", 1, ZEM_INVALID_ARGUMENT, "Run inner CumSum error"},
      {0, "[1]", 1, ZEM_NOT_SUPPORTED, "CumSum is just supported with"},
      {3, "[1]", 2, ZEM_NOT_SUPPORTED, "CumLN is just supported with [n=1]"},
  };
  for (const auto& c : cases) {
    const LogLines lines;
    const LayerCase row = {"CumLN", "", {Noise(c.batches, 1, 2, 2)},
                           {},      "", CumLNParams(c.axis, c.reduced)};
    EXPECT_EQ(c.code, TryLayer(row)) << row.json;
    EXPECT_TRUE(lines.Has(c.message)) << row.json;
  }
}

}  // namespace
}  // namespace zem::test
