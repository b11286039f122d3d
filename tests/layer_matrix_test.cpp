/*
 * Checks the layers that multiply: Linear, MatMul and Fma. Expected values come from plain loops
 * in TimesMatrix and Product or are worked out by hand. Most go through the net harness, which
 * builds a net from a LayerCase, while a few tests call a layer object directly to reach its other
 * entry points. The comparisons with the loops allow no difference, so the order of the additions
 * in those loops is part of what is tested.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "platform/half.h"
#include "tests/net_harness.h"
#include "tests/resource_support.h"
#include "zem/layers/cpu/zemlinear.h"
#include "zem/layers/cpu/zemmatmul.h"

namespace zem::test {
namespace {

// Rows times a matrix, plus a bias when there is one behind the matrix.
Blob TimesMatrix(const Blob& in, int outputs, const std::vector<float>& weights) {
  Blob out = {in.n, in.c, in.h, outputs, {}};
  // The biases follow the matrix: 7 inputs and 6 outputs make 42 weights, so the bias of output j
  // is at 42 + j. Starting from size_t keeps the product from being computed in int.
  const size_t bias = size_t{1} * in.w * outputs;
  for (int row = 0; row < in.n * in.c * in.h; ++row) {
    for (int j = 0; j < outputs; ++j) {
      float sum = weights.size() > bias ? weights[bias + j] : 0;
      // The sum starts from the bias and adds in rising k. Float addition rounds at each step, so
      // another order could change the last bits and break the exact comparison.
      for (int k = 0; k < in.w; ++k) sum += weights[j * in.w + k] * in.values[row * in.w + k];
      out.values.push_back(sum);
    }
  }
  return out;
}

TEST(Linear, GivesTheBitsOfTheLiteralLoop) {
  std::vector<LayerCase> rows;
  for (const Blob& input : {Noise(2, 3, 5, 7), Noise(1, 1, 1, 515), Noise(1, 9, 1, 256)}) {
    for (const int outputs : {1, 6, 19}) {
      const std::string sizes = std::to_string(input.w) + " " + std::to_string(outputs);
      // One line more than the input is wide: w * outputs weights and then outputs biases.
      const std::vector<float> weights = Noise(1, 1, input.w + 1, outputs, 2).values;
      rows.push_back(
          {"Linear", sizes, {input}, {TimesMatrix(input, outputs, weights)}, Floats(weights)});
      if (input.n > 1) continue;
      // What halves cut off hundreds of inputs and weights adds up.
      Blob cut = input;
      std::vector<float> cut_weights = weights;
      for (std::vector<float>* values : {&cut.values, &cut_weights}) {
        CutToHalfPrecision(values->data(), values->data(), values->size());
      }
      rows.back().otherwise = {{{13, 40}, ZEM_OK, {TimesMatrix(cut, outputs, cut_weights)}}};
    }
  }
  CheckLayers(rows, 0);
}

TEST(Linear, AddsABiasUnlessToldNotTo) {
  const Blob input = {1, 1, 1, 2, {3, 4}};
  const std::string weights = Floats({1, 10, 100});
  const auto json = [](const char* bias) {
    return std::string(R"({"num_input": 2, "num_output": 1)") + bias + "}";
  };
  // 3 * 1 + 4 * 10 is 43, and the bias of 100 makes it 143. A has_bias of 2 counts as no bias,
  // just like 0.
  const std::vector<Blob> with = {{1, 1, 1, 1, {143}}};
  const std::vector<Blob> without = {{1, 1, 1, 1, {43}}};
  CheckLayers({
      {"Linear", "2 1", {input}, with, weights, json("")},
      {"Linear", "", {input}, with, weights, json(R"(, "has_bias": 1)")},
      {"Linear", "", {input}, without, weights, json(R"(, "has_bias": 0)")},
      {"Linear", "", {input}, without, weights, json(R"(, "has_bias": 2)")},
  });
}

TEST(Linear, RefusesWhatDoesNotFit) {
  // Fifteen floats are 4 * 3 weights and 3 biases. Cutting 4 bytes off takes away one float, which
  // is enough to make loading fail. A wrong width, by contrast, only shows when the layer runs.
  const std::string weights = Floats(std::vector<float>(15));
  const struct {
    const char* params;
    int width;
    std::string weights;
    ZEMErrorCode_ code;
  } cases[] = {
      {"4 3", 4, weights, ZEM_OK},
      {"4 3", 5, weights, ZEM_FAILED},
      {"4 3", 3, weights, ZEM_FAILED},
      {"4", 4, weights, ZEM_PARAM_FAILED},
      {"4 3 1", 4, weights, ZEM_PARAM_FAILED},
      {"4 -3", 4, weights, ZEM_PARAM_FAILED},
      {"4 3", 4, weights.substr(4), ZEM_MODEL_FILE_FAILED},
      {"2147483647 2147483647", 4, weights, ZEM_MODEL_FILE_FAILED},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({"Linear", c.params, {Noise(1, 1, 1, c.width)}, {}, c.weights}))
        << c.params << ", width " << c.width;
  }
}

TEST(Linear, ServesItsOtherForms) {
  ZEMLinear layer;
  std::list<std::string> tokens = {"4", "3"};
  ASSERT_EQ(ZEM_OK, layer.LoadParam(tokens, true));
  const Resource resource;
  // Only the width of 4 has to match the layer's inputs; the other sizes just say how many rows
  // there are.
  ZEMLayer::Tensors inputs = {MakeTensor(2, 7, 5, 4)};
  ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
  EXPECT_EQ(ZEM_FAILED, layer.Forward(resource.rt(), false, inputs, outputs));  // no weights yet

  std::istringstream file(Floats(std::vector<float>(15, 1)));
  ASSERT_EQ(ZEM_OK, layer.LoadBin(file));
  // Kernels read whole registers of weights, also the last ones.
  std::vector<float> expected(24);
  // The first 12 elements are the 4 * 3 weights and the other 12 stay 0 as padding. The biases are
  // kept apart from them.
  std::fill_n(expected.begin(), 12, 1.0f);
  EXPECT_EQ(expected, layer.weight());
  EXPECT_EQ(std::vector<float>(3, 1), layer.bias());

  // Published figures leave out the channels.
  LayerStats stats;
  ASSERT_EQ(ZEM_OK, layer.CalcLayerGflops(resource.rt(), inputs, outputs, stats));
  // This is 960. With the 7 channels multiplied in, it would be 6720.
  EXPECT_EQ(2u * 2 * 4 * 5 * 4 * 3, stats.mac_cnt);
}

// For every channel of every batch.
Blob Product(const Blob& a, const Blob& b) {
  Blob out = {a.n, a.c, a.h, b.w, {}};
  for (int plane = 0; plane < a.n * a.c; ++plane) {
    for (int y = 0; y < a.h; ++y) {
      for (int x = 0; x < b.w; ++x) {
        float sum = 0;
        for (int k = 0; k < a.w; ++k) {
          // Row y of a meets column x of b in the same plane, so a.w has to equal b.h. Nothing
          // here checks that.
          sum += a.values[(plane * a.h + y) * a.w + k] * b.values[(plane * b.h + k) * b.w + x];
        }
        out.values.push_back(sum);
      }
    }
  }
  return out;
}

TEST(MatMul, GivesTheBitsOfTheLiteralLoop) {
  const std::string json = R"({"axis_num": 4})";
  std::vector<LayerCase> rows;
  // Naming the type of the first entry lets the others be bare braces. The sums are 3, 300 and 2
  // terms long.
  for (const auto& [h, k, w] : {std::array{2, 3, 4}, {5, 300, 21}, {9, 2, 1}}) {
    const Blob a = Noise(2, 3, h, k, 1);
    const Blob b = Noise(2, 3, k, w, 2);
    rows.push_back({"MatMul", "", {a, b}, {Product(a, b)}, "", json});
  }
  CheckLayers(rows, 0);
}

TEST(MatMul, TakesInputsInOtherLayouts) {
  const Resource resource;
  const auto input = [&](Blob blob) {
    const auto tensor = MakeTensor(blob.n, blob.c, blob.h, blob.w);
    EXPECT_EQ(ZEM_OK, tensor->SyncFromCustomBuff(resource.rt(), ZEM_FP32_NC4HW4, ZEM_FP32,
                                                 blob.values.data()));
    return tensor;
  };
  // Five channels don't fill whole groups of four, so the NC4HW4 layout has a partly used group at
  // its end.
  const Blob a = Noise(1, 5, 2, 3, 1);
  const Blob b = Noise(1, 5, 3, 4, 2);
  ZEMLayer::Tensors inputs = {input(a), input(b)};
  ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
  ASSERT_EQ(ZEM_OK, ZEMMatmul().Forward(resource.rt(), false, inputs, outputs));
  // Sized up front to 1 * 5 * 2 * 4 elements, because the copy below writes through a bare
  // pointer.
  Blob result = {1, 5, 2, 4, std::vector<float>(40)};
  ASSERT_EQ(ZEM_OK, outputs[0]->SyncToCustomBuff(resource.rt(), ZEM_FP32, result.values.data()));
  ExpectBlob(Product(a, b), result, 0);
}

TEST(MatMul, RefusesWhatDoesNotFit) {
  const std::string json = R"({"axis_num": 4})";
  // Three rows of 4, so the second input needs 4 rows and the same batches and channels.
  // Misfitting inputs fail when the layer runs, while a bad axis count or a missing input is a
  // parameter error.
  const Blob a = Noise(1, 2, 3, 4);
  const struct {
    const char* what;
    LayerCase row;
    ZEMErrorCode_ code;
  } cases[] = {
      {"rows as long as columns", {"MatMul", "", {a, Noise(1, 2, 4, 1)}, {}, "", json}, ZEM_OK},
      {"longer rows", {"MatMul", "", {a, Noise(1, 2, 3, 4)}, {}, "", json}, ZEM_FAILED},
      {"other channels", {"MatMul", "", {a, Noise(1, 1, 4, 1)}, {}, "", json}, ZEM_FAILED},
      {"other batches", {"MatMul", "", {a, Noise(2, 2, 4, 1)}, {}, "", json}, ZEM_FAILED},
      {"one input", {"MatMul", "", {a}, {}, "", json}, ZEM_PARAM_FAILED},
      {"a text line", {"MatMul", "4", {a, a}, {}}, ZEM_PARAM_FAILED},
      {"no axes", {"MatMul", "", {a, a}, {}, "", "{}"}, ZEM_PARAM_FAILED},
      {"3 axes", {"MatMul", "", {a, a}, {}, "", R"({"axis_num": 3})"}, ZEM_PARAM_FAILED},
  };
  for (const auto& c : cases) EXPECT_EQ(c.code, TryLayer(c.row)) << c.what;
}

TEST(Fma, HasAFactorAndAnAddendForEveryElement) {
  const Blob input = {2, 1, 1, 3, {1, 2, 3, 4, 5, 6}};
  // Six factors, then six addends: the first element gives 1 * 1 + 10 = 11 and the last 6 * 6 + 60
  // = 96. The second batch goes on with factors of its own. An input of only 3 elements still
  // finds its addends behind all 6 factors, so its second element is 2 * 2 + 20 = 24.
  const std::string weights = Floats({1, 2, 3, 4, 5, 6, 10, 20, 30, 40, 50, 60});
  CheckLayers(
      {{"Fma", "6", {input}, {{2, 1, 1, 3, {11, 24, 39, 56, 75, 96}}}, weights, R"({"total": 6})"},
       {"Fma", "6", {{1, 1, 1, 3, {1, 2, 3}}}, {{1, 1, 1, 3, {11, 24, 39}}}, weights}});
  const struct {
    const char* params;
    std::string weights;
    ZEMErrorCode_ code;
  } cases[] = {{"5", weights, ZEM_FAILED},
               {"-1", weights, ZEM_PARAM_FAILED},
               {"", weights, ZEM_PARAM_FAILED},
               {"6", weights.substr(4), ZEM_MODEL_FILE_FAILED}};
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({"Fma", c.params, {input}, {}, c.weights})) << c.params;
  }
}

}  // namespace
}  // namespace zem::test
