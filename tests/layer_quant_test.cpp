/*
 * Compares quantised layers with real values worked out by plain loops or by hand. Each case joins
 * a layer, its inputs, expected outputs and weight bytes with a set of scales, which With takes
 * for the int8 modes and Uint8 for the uint8 ones. Int8 cases give codes per unit of value, so a
 * code is the value times its scale; uint8 cases give steps and zero points, so a value is the
 * code less its zero point, times the step. The last test checks only the code that a case
 * returns.
 */
#include <algorithm>
#include <cmath>

#include <gtest/gtest.h>

#include "tests/quant_rows.h"
#include "tests/test_support.h"

// The scales of blobs are powers of two, so that a row's real values name their codes exactly.
namespace zem::test {
namespace {

constexpr ZEMRunningMode_ kInt8 = ZEMRUNNINGMODE_C_INT8;
constexpr ZEMRunningMode_ kWeights = ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32;
constexpr ZEMRunningMode_ kUint8 = ZEMRUNNINGMODE_QAT_C_UINT8;

// ---- convolutions against their literal loops

constexpr Geometry kGeometries[] = {
    {2, 3, 5, 9, 5, 3, 3, 1, 1, 1, 1, 1, 1, 1},
    {1, 4, 7, 25, 7, 3, 3, 2, 2, 1, 1, 1, 1, 1},
    {1, 1, 1, 1, 2, 1, 1, 1, 1, 2, 0, 1, 1, 1},
    {1, 5, 9, 20, 18, 2, 3, 1, 3, 0, 4, 3, 2, 1},
    {1, 2, 6, 17, 4, 1, 2, 3, 5, 1, 0, 1, 1, 1},
    {1, 63, 23, 70, 1, 3, 1, 2, 1, 1, 0, 1, 1, 1},  // in several strips
    {1, 3, 4, 33, 3, 3, 3, 1, 1, 1, 1, 1, 1, 3},
    {2, 6, 4, 7, 10, 3, 3, 1, 1, 1, 1, 1, 1, 2},
};

TEST(QuantLayers, Int8ConvolutionsGiveTheCodesOfTheLiteralLoops) {
  const RuledOut plain_roads({ZEMRUNNINGMODE_AVX});  // the others are held to these
  for (const Geometry& g : kGeometries) {
    const std::vector<int> input = RandomCodes(g.n * g.inputs * g.h * g.w, -128, 1);
    const std::vector<int> weights = RandomCodes(g.outputs * g.row(), -128, 2);
    std::vector<int> biases = RandomCodes(g.outputs, 1000, 3);
    // A sum of random products grows about with the root of their count, so scaling by that root
    // keeps the codes of long and short rows alike in size.
    const std::vector<float> scales = Rising(g.outputs, 40 * std::sqrt(g.row()));
    // Input codes are at 4 per unit and weights at the channel's scale, so 2 / (4 x scale) turns
    // the sum into an output code at 2 per unit. A total of 1000 at scale 100 gives 1000 x 2 / 400
    // = 5, and the last division makes it the real value 2.5.
    const Blob codes = g.Convolve(input, weights, [&](int channel, int sum) {
      return std::clamp(std::round((sum + biases[channel]) * 2.0f / (scales[channel] * 4)), -128.0f,
                        127.0f) /
             2;
    });
    const LayerCase row = {"Convolution",
                           "",
                           {g.Input(input, 0.25)},
                           {codes},
                           Word(0) + Bytes(weights) + Words(biases),
                           g.Json()};
    CheckQuantisedLayers({With(row, {{4}, {2}, scales}, true)}, kInt8, 0);

    const std::vector<float> addends = Noise(1, 1, 1, g.outputs).values;
    // The sum carries the input's 128 codes per unit and the channel's scale, and both are divided
    // out before the float bias is added: 12800 at scale 50 gives 12800 / 128 / 50 = 2. Nothing is
    // clamped, since the output stays float.
    const Blob floats = g.Convolve(input, weights, [&](int channel, int sum) {
      return sum / 128.0 / scales[channel] + addends[channel];
    });
    CheckQuantisedLayers({With({"Convolution",
                                "",
                                {g.Input(input, 1 / 128.0)},
                                {floats},
                                Bytes(weights) + Floats(addends),
                                g.Json()},
                               {.weights = scales})},
                         kWeights);
  }
}

TEST(QuantLayers, Uint8ConvolutionsGiveTheCodesOfTheLiteralLoops) {
  for (const Geometry& g : kGeometries) {
    for (const bool relu : {false, true}) {
      // Input codes are held less the zero point, so the stored code 0 appears as -zero. At zero
      // point 200 and step 0.25 that is a real -50.
      const int zero = relu ? 200 : 77;
      const std::vector<int> input = RandomCodes(g.n * g.inputs * g.h * g.w, -zero, 1);
      const std::vector<int> weights = RandomCodes(g.outputs * g.row(), -128, 2);
      const std::vector<int> biases = RandomCodes(g.outputs, -1000, 3);
      const std::vector<float> steps = Rising(g.outputs, 0.02f / std::sqrt(g.row()));
      // The factor is input step x weight step / output step, 0.25 x step / 0.5, or half the step.
      // A total of 3000 at step 0.002 gives 3 + 100 = 103, a real 1.5.
      const Blob codes = g.Convolve(input, weights, [&](int channel, int sum) {
        const float total = relu ? std::max(sum + biases[channel], 0) : sum + biases[channel];
        // Adding the zero point before rounding sends a tie to the upper code even below zero:
        // -2.5 becomes 97.5 and then 98, whereas rounding first would give -3 and code 97.
        return (std::clamp(std::round(total * (steps[channel] / 2) + 100), 0.0f, 255.0f) - 100) / 2;
      });
      std::string json = g.Json();
      if (relu) json.insert(1, R"("slope": 0.5, )");  // which plays no part
      LayerCase row = {
          relu ? "ConvolutionReLU" : "Convolution", "",  {g.Input(input, 0.25)}, {codes},
          Bytes(weights) + Words(biases),           json};
      if (g.group > 1) row.otherwise = {{{kUint8}, ZEM_NOT_SUPPORTED}};
      CheckQuantisedLayers({Uint8(row, {{0.25}, {0.5}, steps, {zero}, {100}})}, kUint8, 0);
    }
  }
}

TEST(QuantLayers, Uint8ConvolutionsWarnOfASlopeThatPlaysNoPart) {
  const Scales one = {{1}, {1}, {1}, {0}, {0}};
  for (const int slope : {0, 2}) {
    const LogLines log;
    const LayerCase row = {"ConvolutionReLU", "1 1 1 0 1 1 1 " + std::to_string(slope), {Row({3})},
                           {},                std::string(100, '\0')};
    // The layer runs with either slope, and a slope of 2 is logged exactly once.
    EXPECT_EQ(ZEM_OK, TryLayer(Uint8(row, one), kUint8));
    EXPECT_EQ(slope == 0 ? 0 : 1, log.Count("layer name:layer, slope:2"));
  }
}

// ---- single values

TEST(QuantLayers, Int8) {
  // The two channels, (-4, 3) and (-8, 1), show whether each gets its own factor. With Scale they
  // start at -4 x 0.5 + 1 = -1 and -8 x -0.25 - 2 = 0. Given as bytes, the factors are 8 and -4 at
  // scale 16, and the biases are words at 4 x 16 = 64 per unit, so 1 becomes 64.
  const Blob pair = {1, 2, 1, 2, {-4, 3, -8, 1}};
  // Linear takes only the first row of each picture, so the 9s play no part. The weight codes -2
  // and 4 at scale 4 are -0.5 and 1, which gives 1 x -0.5 + 2 x 1 = 1.5; the bias of 1 makes it
  // 2.5, although has_bias is 0.
  const Blob rows = {2, 1, 2, 2, {1, 2, 9, 9, -3, 4, 9, 9}};
  // This case names scales for the weights alone: 32 and 64 turn the weights 2 and 1 into code 64
  // each.
  LayerCase dynamic =
      With({"Linear", "2 2", {Row({127, -2})}, {Row({254, -2})}, Floats({2, 0, 0, 1, 0, 0})},
           {.weights = {32, 64}});
  dynamic.table_keys = R"("dynamic_quantization": true)";
  // In the first case 3 x 10 = 30, 2 x 2 = 4 and the bias 0.5 x 20 = 10 give 130, and the tie 32.5
  // goes to 33, or 6.6. ReLUX stops short of its limit, because 2 x 64 = 128 is beyond int8. The 2
  // x 2 average divides by 4 even where a window covers one value, so -4 becomes -1. The last
  // Concat quantises its constants at the output's scale of 4: 0.3 becomes code 1, or 0.25, and 99
  // stops at 127, or 31.75.
  CheckQuantisedLayers(
      {
          // 130 x 5 / 20 is a tie.
          With({"Convolution",
                "1 1 1 0 1 1 1",
                {Row({3})},
                {Row({6.6})},
                Word(0) + Floats({2, 0.5})},
               {{10}, {5}, {2}}),
          // Biases beyond int32, and a channel without weights.
          With({"Convolution",
                "3 1 1 0 1 1 3",
                {Row({3})},
                {{1, 3, 1, 1, {127, -128, 2}}},
                Word(0) + Floats({1, -1, 0, 1e20, -1e20, 2})},
               {{1}, {1}, {4, 1, 0}}),
          With({"Linear",
                "1 3",
                {Row({3})},
                {Row({127, -128, 2})},
                Floats({1, -1, 0, 1e20, -1e20, 2})},
               {{1}, {1}, {1, 1, 0}}),
          dynamic,
          With({"Linear",
                "",
                {rows},
                {{2, 1, 1, 1, {2.5, 6.5}}},
                Bytes({-2, 4}) + Floats({1}),
                R"({"num_input": 2, "num_output": 1, "has_bias": 0})"},
               {{2}, {4}, {4}}, true),
          With({"ReLU", "0.5", {pair}, {{1, 2, 1, 2, {-2, 3, -4, 1}}}}, {{4}, {8}}),
          With({"ReLUX", "2", {pair}, {{1, 2, 1, 2, {0, 127 / 64.0, 0, 1}}}}, {{4}, {64}}),
          With({"PReLU",
                "2",
                {{2, 2, 1, 1, {-4, -8, -2, 1}}},
                {{2, 2, 1, 1, {-2, 2, -1, 1}}},
                Floats({0.5, -0.25})},
               {{4}, {8}}),
          With({"PReLU", "2", {pair}, {{1, 2, 1, 2, {-2, 3, 2, 1}}}, Bytes({8, -4})},
               {{4}, {8}, {16}}, true),
          With({"Scale",
                "2 1",
                {pair},
                {{1, 2, 1, 2, {-1, 2.5, 0, -2.25}}},
                Floats({0.5, -0.25, 1, -2})},
               {{4}, {8}}),
          With({"Scale",
                "2 1",
                {pair},
                {{1, 2, 1, 2, {-1, 2.5, 0, -2.25}}},
                Bytes({8, -4}) + Words({64, -128})},
               {{4}, {8}, {16}}, true),
          With({"Eltwise",
                "1 2 1 -2",
                {pair, Row({0.5, 0.125})},
                {{1, 2, 1, 2, {-5, 2.75, -9, 0.75}}}},
               {{2, 16}, {4}}),
          With({"Bilinearupsampling2Size",
                "3 1",
                {pair},
                {{1, 2, 1, 3, {-4, -0.5, 3, -8, -3.5, 1}}}},
               {{2}, {4}}),
          With({"Pooling", "1 2 2 1 0", {pair}, {{1, 2, 1, 2, {-1, 0.75, -2, 0.25}}}}, {{2}, {4}}),
          With({"Pooling", "0 0 0 0 1", {pair}, {{1, 2, 1, 1, {3, 1}}}}, {{2}, {4}}),
          With({"Permute", "0 1 2", {pair}, {{1, 2, 1, 2, {-4, -8, 3, 1}}}}, {{2}, {2}}),
          With({"Reshape", "1 -1 1", {pair}, {{1, 1, 4, 1, pair.values}}}, {{2}, {2}}),
          With({"Concat", "", {pair, Row({0.5, 0.25})}, {{1, 3, 1, 2, {-4, 3, -8, 1, 0.5, 0.25}}}},
               {{4, 16}, {4}}),
          With({"Concat",
                "",
                {{2, 1, 1, 2, {1, 2, 3, 4}}, {2, 1, 1, 1, {5, 6}}},
                {{2, 1, 1, 4, {1, 2, 5, 0.25, 3, 4, 6, 31.75}}},
                Floats({0.3, 99}),
                R"({"axis": 3, "concat_mode": 1, "constant_size": 2})"},
               {{8, 2}, {4}}),
      },
      kInt8);
}

TEST(QuantLayers, LinearWithInt8Weights) {
  constexpr int kInputs = 5;
  constexpr int kOutputs = 19;
  const Blob input = Noise(2, 2, 2, kInputs);
  const std::vector<int> codes = RandomCodes(kInputs * kOutputs, -128, 2);
  const std::vector<float> scales = Rising(kOutputs, 90);
  const std::vector<float> biases = Noise(1, 1, 1, kOutputs, 3).values;
  Blob output = {2, 2, 1, kOutputs, {}};
  for (int i = 0; i < 4 * kOutputs; ++i) {
    const int o = i % kOutputs;
    float sum = biases[o];
    // The factor 2 skips the second row of each channel, so channel 1 starts at 1 x 2 x 5 = 10.
    // Multiplying by the reciprocal of the scale can round differently from dividing by it.
    for (int k = 0; k < kInputs; ++k)
      sum +=
          codes[o * kInputs + k] * (1 / scales[o]) * input.values[i / kOutputs * 2 * kInputs + k];
    output.values.push_back(sum);
  }
  CheckQuantisedLayers({With({"Linear", "5 19", {input}, {output}, Bytes(codes) + Floats(biases)},
                             {.weights = scales})},
                       kWeights, 0);
}

TEST(QuantLayers, Uint8) {
  const Scales same = {{1}, {1}, {}, {9}, {9}};
  const Blob five = {1, 5, 1, 2, {1, 2, 3, 4, 5, 6, 7, 8, -3, 100}};
  const std::vector<float> eighteen = {1,  2,  3,  4,  5,  6,  7,  8,  9,
                                       19, 18, 17, 16, 15, 14, 13, 12, 11};
  // This is five plus twice (0.5, -1) in each channel; swapping the inputs together with their
  // factors leaves it the same.
  const Blob sum = {1, 5, 1, 2, {2, 0, 4, 2, 6, 4, 8, 6, -2, 98}};
  // In the first case 1 / 2 + 100 = 100.5 takes code 101, or 2, and -3 gives 98.5 and code 99, or
  // -2; 400 would need code 300 and stops at 255, or 310. Max pooling leaves the padding out, so
  // an edge window with only -5 and -7 gives -5 and not 0. In the convolution 3 x 100 + 9 is
  // beyond 255, and 255 - 9 = 246.
  CheckQuantisedLayers(
      {
          // A tie takes the upper code.
          Uint8({"Eltwise", "1 0", {Row({1, -3, 200}), Row({0, 0, 200})}, {Row({2, -2, 310})}},
                {{1, 1}, {2}, {}, {9, 0}, {100}}),
          Uint8({"Eltwise", "1 2 1 2", {five, Row({0.5, -1})}, {sum}},
                {{1, 0.5}, {1}, {}, {9, 4}, {20}}),
          Uint8({"Eltwise", "1 2 2 1", {Row({0.5, -1}), five}, {sum}},
                {{0.5, 1}, {1}, {}, {4, 9}, {20}}),
          Uint8({"PixelShuffle",
                 "2",
                 {{2, 8, 1, 1, {1, 2, 3, 4, 5, 6, 7, 8, 8, 7, 6, 5, 4, 3, 2, 1}}},
                 {{2, 2, 2, 2, {1, 2, 3, 4, 5, 6, 7, 8, 8, 7, 6, 5, 4, 3, 2, 1}}}},
                same),
          Uint8({"PixelShuffle", "3", {{1, 18, 1, 1, eighteen}}, {{1, 2, 3, 3, eighteen}}}, same),
          Uint8({"Pooling",
                 "0 3 1 1 0",
                 {{1, 2, 1, 4, {-5, -7, -8, -1, 1, 2, 4, 3}}},
                 {{1, 2, 1, 4, {-5, -5, -1, -1, 2, 4, 4, 4}}}},
                same),
          // The file has a bias though the layer says it has none.
          Uint8({"Convolution",
                 "1 1 1 0 0 1 1",
                 {Row({3})},
                 {Row({246})},
                 Bytes({100}) + Word(INT32_MAX)},
                {{1}, {1}, {1}, {9}, {9}}),
      },
      kUint8);
}

TEST(QuantLayers, Uint8PoolingHasItsPartlyFilledWindowAtTheStart) {
  const LayerCase row = Uint8({"Pooling",
                               "",
                               {Row({})},
                               {},
                               "",
                               R"({"pooling_type": 0, "kernel_h": 2, "kernel_w": 3, "stride_h": 2,
                                   "stride_w": 3, "pad": 0, "global_pooling": 0})"},
                              {{1}, {1}, {}, {0}, {0}});
  for (const ZEMRunningMode_ mode : {kUint8, ZEMRUNNINGMODE_QAT_AVX2_UINT8}) {
    if (mode != kUint8 && !UseAvx2()) continue;
    Net net = NetOf(row, mode);
    net.training_tool = 3;
    std::vector<Blob> outputs;
    Blob input = {2, 1, 5, 4, {}};
    for (int i = 1; i <= 40; ++i) input.values.push_back(i);
    ASSERT_EQ(ZEM_OK, RunNet(net, {input}, outputs));
    // Five rows in strides of 2 and four columns in strides of 3 leave one row and one column
    // over, which form the first windows. So the first holds 1 alone, the next reaches 4, and the
    // one below spans rows 1 and 2 and gives 9. With the leftover at the end, the first maximum
    // would be 7.
    ExpectBlob({2, 1, 3, 2, {1, 4, 9, 12, 17, 20, 21, 24, 29, 32, 37, 40}}, outputs[0]);
  }
}

TEST(QuantLayers, RefuseWhatDoesNotFit) {
  const Blob x = Noise(1, 2, 2, 2);
  const std::string plenty(1000, '\0');
  const LayerCase conv = {"Convolution", "2 1 1 0 1 1 4", {x}, {}, plenty};
  const LayerCase linear = {"Linear", "2 2", {x}, {}, plenty};
  const LayerCase lstm = {"LSTM", "2 2 1", {x}, {}, plenty};
  const LayerCase gru = {"GRU", "", {x}, {}, plenty, R"({"num_input": 2, "num_output": 2})"};
  // Both conv and linear have two outputs and so need two weight scales; few has one.
  const Scales good = {{1}, {1}, {1, 1}, {0}, {0}};
  const Scales few = {{1}, {1}, {1}, {0}, {0}};
  const Scales two = {{1, 1}, {1}, {}, {0, 0}, {0}};
  // With an empty method the LSTM accepts two weight scales but not one; per_tensor with one and
  // per_channel with two are both refused.
  const auto method = [&](const std::string& name, const Scales& scales) {
    LayerCase row = With(lstm, scales);
    row.table_keys = R"("weight_qat_method": ")" + name + '"';
    return row;
  };
  const auto fed = [](LayerCase row, Blob input) {
    row.inputs = {input};
    return row;
  };
  // ZEM_TABLE_FAILED answers scales that are missing, zero or too few, and methods or layers that
  // a mode does not take; ZEM_FAILED answers shapes and parameters that do not go together. A zero
  // scale is refused for inputs and outputs, while the Int8 test accepts one for a channel whose
  // weight is 0.
  const struct {
    ZEMRunningMode_ mode;
    LayerCase row;
    ZEMErrorCode_ code;
  } cases[] = {
      {kInt8, With(conv, few), ZEM_TABLE_FAILED},
      {kInt8, With(conv, {{0}, {1}, {1, 1}}), ZEM_TABLE_FAILED},
      {kInt8, With(conv, {{1}, {0}, {1, 1}}), ZEM_TABLE_FAILED},
      {kInt8, With(linear, few), ZEM_TABLE_FAILED},
      {kInt8, method("", few), ZEM_TABLE_FAILED},
      {kInt8, method("", good), ZEM_OK},
      {kInt8, method("per_tensor", few), ZEM_TABLE_FAILED},
      {kInt8, method("per_channel", good), ZEM_TABLE_FAILED},
      {kInt8, With({"ReLU", "0", {x}, {}}, {{1}, {0}}), ZEM_TABLE_FAILED},
      {kInt8, With({"Concat", "", {x, x}, {}}, {{1, 1}, {0}}), ZEM_TABLE_FAILED},
      {kInt8, With({"PReLU", "2", {x}, {}, plenty}, {{1}, {1}}, true), ZEM_TABLE_FAILED},
      {kWeights, With(conv, few), ZEM_TABLE_FAILED},
      {kWeights, With(linear, few), ZEM_TABLE_FAILED},
      {kWeights, With(lstm, good), ZEM_TABLE_FAILED},
      {kWeights, With(gru, good), ZEM_TABLE_FAILED},
      {kUint8, Uint8(conv, few), ZEM_TABLE_FAILED},
      {kUint8, Uint8(conv, {{1}, {1}, {1, 1}, {0}, {}}), ZEM_TABLE_FAILED},
      {kUint8, Uint8({"Pooling", "0 1 1 0 0", {x}, {}}, {{1}, {1}, {}, {}, {0}}), ZEM_TABLE_FAILED},
      {kInt8, With(fed(conv, Noise(1, 1, 2, 2)), good), ZEM_FAILED},
      {kUint8, Uint8(fed(conv, Noise(1, 3, 2, 2)), good), ZEM_FAILED},
      {kInt8, With(fed(linear, Noise(1, 1, 1, 3)), good), ZEM_FAILED},
      {kInt8, With({"LSTM", "2 16 1", {Noise(1, 1, 2, 8)}, {}, plenty}, good), ZEM_FAILED},
      {kInt8, With(fed(lstm, Noise(2, 1, 1, 2)), good), ZEM_NOT_SUPPORTED},
      {kInt8, With({"Scale", "1 0", {x}, {}, plenty}, good), ZEM_FAILED},
      {kInt8, With({"Reshape", "", {x}, {}, "", R"({"n": 0, "w": 8, "h": 1, "c": 1})"}, good),
       ZEM_FAILED},
      {kUint8, Uint8({"Eltwise", "2 0", {x, x}, {}}, two), ZEM_NOT_SUPPORTED},
      {kUint8, Uint8({"Eltwise", "1 0", {x, Noise(1, 2, 1, 2)}, {}}, two), ZEM_NOT_SUPPORTED},
      {kUint8, Uint8({"Pooling", "1 1 1 0 0", {x}, {}}, good), ZEM_NOT_SUPPORTED},
  };
  // The reference matters: &c - cases is the row's index only while c is the array's own element.
  for (const auto& c : cases) EXPECT_EQ(c.code, TryLayer(c.row, c.mode)) << "case " << &c - cases;
}

}  // namespace
}  // namespace zem::test
