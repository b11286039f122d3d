/*
 * Checks layers that work on each value by itself, most of them against one short row of five
 * inputs that has negative values, a zero and large values. Two tests go further: one runs a
 * reciprocal both in place and out of place, the other adds stored constants to a batch. The last
 * table holds parameters that must be refused.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/net_harness.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

TEST(PointwiseLayers, GiveTheirFormulas) {
  const Blob x = {1, 1, 1, 5, {-2, -0.5, 0, 3, 9}};
  const auto gives = [](std::vector<float> values) {
    return std::vector<Blob>{{1, 1, 1, 5, std::move(values)}};
  };
  // GeLU is the tanh approximation: the exact formula would give -0.0455003 for -2. Power takes
  // power, scale and shift, so "1 2 -1" is 2x - 1 and 3 gives 5. The root of a negative base is
  // NaN, except in the modes 12, 13, 39 and 40, which hand the base through: -2 - 2 = -4. ESF
  // picks cosine, sine, arctangent or natural logarithm by 0 to 3.
  CheckLayers({
      {"Clip", "0 6", {x}, gives({0, 0, 0, 3, 6}), "", R"({"min": 0, "max": 6})"},
      // A text line holds whole numbers.
      {"Clip", "-0.9 5.9", {x}, gives({0, 0, 0, 3, 5})},
      {"Clip", "", {x}, gives({-0.9, -0.5, 0, 3, 5.9}), "", R"({"min": -0.9, "max": 5.9})"},
      {"ELU", "0", {x}, gives({0, 0, 0, 3, 9})},
      {"ELU", "0.5", {x}, gives({-0.43233236, -0.19673467, 0, 3, 9}), "", R"({"alpha": 0.5})"},
      {"GeLU", "", {x}, gives({-0.045402306, -0.15428599, 0, 2.9963626, 9})},
      {"Sigmoid", "", {x}, gives({0.11920292, 0.37754067, 0.5, 0.95257413, 0.99987661})},
      {"Tanh",
       "5 6 7",
       {x},
       gives({-0.96402758, -0.46211716, 0, 0.99505475, 0.99999997}),
       "",
       R"({"approximate": false})"},
      {"HSigmoid", "", {x}, gives({0.16666667, 0.41666667, 0.5, 1, 1})},
      {"HSwish", "", {x}, gives({-0.33333333, -0.20833333, 0, 3, 9})},
      {"Power", "1 2 -1", {x}, gives({-5, -2, -1, 5, 17})},
      {"Power",
       "2 0.5 1",
       {x},
       gives({0, 0.5625, 1, 6.25, 30.25}),
       "",
       R"({"power": 2, "scale": 0.5, "shift": 1})"},
      {"Power",
       "0.5 1 -2",
       {x},
       gives({NAN, NAN, NAN, 1, 2.6457513}),
       "",
       "",
       {{{12, 13, 39, 40}, ZEM_OK, gives({-4, -2.5, -2, 1, 2.6457513})}}},
      {"Power", "-1 1 1", {x}, gives({-1, 2, 1, 0.25, 0.1})},
      {"ESF", "0", {x}, gives({-0.41614684, 0.87758256, 1, -0.9899925, -0.91113026})},
      {"ESF", "1", {x}, gives({-0.90929743, -0.47942554, 0, 0.14112001, 0.41211849})},
      {"ESF", "2", {x}, gives({-1.1071487, -0.46364761, 0, 1.2490458, 1.4601391})},
      {"ESF",
       "3",
       {x},
       gives({NAN, NAN, -INFINITY, 1.0986123, 2.1972246}),
       "",
       R"({"op_type": 3})"},
  });
}

// Nets count on both ways.
TEST(PointwiseLayers, KeepReciprocalsFiniteOnlyOutOfPlace) {
  const Blob input = {1, 1, 1, 5, {0, 1e-5, -1e-5, 4e-5, 2}};
  for (const bool inplace : {false, true}) {
    std::vector<Blob> outputs;
    // The copy after Power keeps mid from being an output of the net itself.
    Net net = {
        "Input i 0 1 in\nPower p 1 1 in mid -1 1 0\nTestCopy c 1 1 mid out", {"in"}, {"out"}};
    net.inplace = inplace;
    ASSERT_EQ(ZEM_OK, RunNet(net, {input}, outputs));
    // Out of place, results are held within 32767 on both sides, so 1 / 1e-5 = 100000 becomes
    // 32767 while 1 / 4e-5 = 25000 passes. In place, the plain quotient stays, with infinity for
    // 0.
    const std::vector<float> near_zero = inplace ? std::vector<float>{INFINITY, 1e5, -1e5}
                                                 : std::vector<float>{32767, 32767, -32767};
    ExpectBlob({1, 1, 1, 5, {near_zero[0], near_zero[1], near_zero[2], 25000, 0.5}}, outputs[0]);
  }
}

TEST(PointwiseLayers, AddAConstantToEveryPicture) {
  const Blob pictures = Noise(2, 3, 4, 5);
  std::vector<float> constant(60);
  Blob sums = pictures;
  // A picture has 3 * 4 * 5 = 60 values, and both pictures get the same constants: value 61 of the
  // batch grows by 1, like value 1.
  for (int i = 0; i < 60; ++i) {
    constant[i] = i;
    sums.values[i] += i;
    sums.values[60 + i] += i;
  }
  const std::string weights = Floats(constant);
  const std::string json = R"({"op_type": 7, "data_length": 60})";
  CheckLayers({{"ConstantOps", "", {pictures}, {sums}, weights, json}});

  // Refused are a picture of 72 values for 60 constants, parameters given as text, and weights
  // that hold 2 floats instead of 60.
  EXPECT_EQ(ZEM_FAILED, TryLayer({"ConstantOps", "", {Noise(1, 3, 4, 6)}, {}, weights, json}));
  EXPECT_EQ(ZEM_FAILED, TryLayer({"ConstantOps", "60", {pictures}, {}, weights}));
  EXPECT_EQ(ZEM_MODEL_FILE_FAILED,
            TryLayer({"ConstantOps", "", {pictures}, {}, Floats({1, 2}), json}));
}

TEST(PointwiseLayers, RefuseWhatDoesNotFit) {
  const struct {
    const char* type;
    const char* params;
    const char* json;
    ZEMErrorCode_ code;
  } cases[] = {
      {"Clip", "1 2 3", "", ZEM_PARAM_FAILED},
      {"Clip", "", R"({"min": 1})", ZEM_PARAM_FAILED},
      {"ELU", "", "", ZEM_PARAM_FAILED},
      {"Tanh", "0 0", "", ZEM_PARAM_FAILED},
      {"Power", "1 1", "", ZEM_PARAM_FAILED},
      {"Power", "1 1 1 1", "", ZEM_PARAM_FAILED},
      {"ESF", "", "", ZEM_PARAM_FAILED},
      {"ESF", "4", "", ZEM_NOT_SUPPORTED},
      {"ESF", "-1", "", ZEM_NOT_SUPPORTED},
      {"ConstantOps", "", R"({"op_type": 0})", ZEM_PARAM_FAILED},
      {"ConstantOps", "", R"({"op_type": 0, "data_length": -1})", ZEM_PARAM_FAILED},
  };
  const LogLines log;
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({c.type, c.params, {Noise(1, 1, 1, 3)}, {}, "", c.json}))
        << c.type << " " << c.params << c.json;
  }
  // The Clip row "1 2 3" is the one with three parameters.
  EXPECT_TRUE(log.Has("param_tokens.size() is 3"));
}

}  // namespace
}  // namespace zem::test
