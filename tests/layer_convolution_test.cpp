/*
 * Compares ZEMConvolution bit for bit with Literal, a plain loop over single elements. In the
 * random test one Shape ties everything together: RandomShape draws it, Describe turns it into the
 * layer's JSON, and Literal computes from it what the layer must return. The other tests use small
 * inputs whose results can be worked out by hand, because the layer types differ in their
 * parameter order and in their weight files, and cover refused parameters and the order of
 * loading, syncing and running.
 */
#include <gtest/gtest.h>

#include <json/value.h>

#include <random>
#include <sstream>

#include "tests/blob_tensor.h"
#include "tests/test_support.h"
#include "zem/layers/cpu/zemconvolution.h"

namespace zem::test {
namespace {

// The derived sizes hold only if group divides both c and outputs and the dilated kernel fits into
// the padded input. RandomShape ensures this, provided that a negative pad counts as 0.
struct Shape {
  int n, c, h, w;
  int outputs, kernel_h, kernel_w, stride_h, stride_w, pad_y, pad_x, dilate_y, dilate_x, group;
  bool bias;

  int inputs_per_group() const { return c / group; }
  // With c 4, group 2, 6 outputs and a 3x3 kernel this is 6 * 2 * 9 = 108.
  int weights() const { return outputs * inputs_per_group() * kernel_h * kernel_w; }
  // The dilated kernel spans dilate_y * (kernel_h - 1) + 1 rows. For h 7, pad 1, kernel 3,
  // dilation 2 and stride 2 the result is (7 + 2 - 4 - 1) / 2 + 1 = 3.
  int out_h() const { return (h + 2 * pad_y - dilate_y * (kernel_h - 1) - 1) / stride_h + 1; }
  int out_w() const { return (w + 2 * pad_x - dilate_x * (kernel_w - 1) - 1) / stride_w + 1; }
};

// Used by SCOPED_TRACE to name the random shape that failed.
std::ostream& operator<<(std::ostream& out, const Shape& s) {
  return out << s.n << "x" << s.c << "x" << s.h << "x" << s.w << " to " << s.outputs << ", kernel "
             << s.kernel_h << "x" << s.kernel_w << ", stride " << s.stride_h << "x" << s.stride_w
             << ", pad " << s.pad_y << "x" << s.pad_x << ", dilation " << s.dilate_y << "x"
             << s.dilate_x << ", group " << s.group;
}

// One element after another, added up in the order that all forms must give the same bits as.
Blob Literal(const Shape& s, const Blob& input, const std::vector<float>& weights,
             const std::vector<float>& bias) {
  Blob output = {s.n, s.outputs, s.out_h(), s.out_w(), {}};
  for (int b = 0; b < s.n; ++b) {
    for (int oc = 0; oc < s.outputs; ++oc) {
      // First input channel of the group this output belongs to. With c 4, 6 outputs and group 2,
      // output 4 gives 4 / 3 * 2 = 2 in whole numbers, so it reads channels 2 and 3.
      const int first = oc / (s.outputs / s.group) * s.inputs_per_group();
      for (int oy = 0; oy < output.h; ++oy) {
        for (int ox = 0; ox < output.w; ++ox) {
          // The sum starts from the bias instead of adding it last, since the rounding of float
          // sums depends on the order.
          float sum = s.bias ? bias[oc] : 0.0f;
          // Weights lie by output, input within the group, row and column, the order of the loops
          // below, so stepping by one is enough.
          const float* weight = &weights[oc * s.inputs_per_group() * s.kernel_h * s.kernel_w];
          for (int ic = first; ic < first + s.inputs_per_group(); ++ic) {
            for (int ky = 0; ky < s.kernel_h; ++ky) {
              for (int kx = 0; kx < s.kernel_w; ++kx) {
                const int y = oy * s.stride_h + ky * s.dilate_y - s.pad_y;
                const int x = ox * s.stride_w + kx * s.dilate_x - s.pad_x;
                const bool inside = y >= 0 && y < s.h && x >= 0 && x < s.w;
                const float value =
                    inside ? input.values[((b * s.c + ic) * s.h + y) * s.w + x] : 0.0f;
                // The weight advances for positions in the border too, where value is 0; skipping
                // them would shift every weight that follows in the window.
                sum += *weight++ * value;
              }
            }
          }
          output.values.push_back(sum);
        }
      }
    }
  }
  return output;
}

Json::Value Describe(const Shape& s) {
  Json::Value layer;
  Json::Value& param = layer["layer_param"];
  param["output_channel"] = s.outputs;
  param["kernel_h"] = s.kernel_h;
  param["kernel_w"] = s.kernel_w;
  param["stride_h"] = s.stride_h;
  param["stride_w"] = s.stride_w;
  param["pad_y"] = s.pad_y;
  param["pad_x"] = s.pad_x;
  param["dilate_y"] = s.dilate_y;
  param["dilate_x"] = s.dilate_x;
  param["group"] = s.group;
  param["has_bias"] = s.bias ? 1 : 0;
  param["weight_data_size"] = s.weights();
  return layer;
}

Shape RandomShape(std::mt19937& random) {
  // All draws come from one generator in the order of the calls, so adding or moving one changes
  // the shapes that follow.
  const auto pick = [&](int least, int most) {
    return std::uniform_int_distribution<int>(least, most)(random);
  };
  Shape s;
  // About one shape in three has groups. Below, c and outputs are built as multiples of group, so
  // that it divides both.
  s.group = pick(0, 2) == 0 ? pick(2, 5) : 1;
  // Now and then more elements in a window than are added up in one go.
  s.c = s.group * (pick(0, 4) == 0 ? pick(20, 40) : pick(1, 5));
  s.outputs = s.group * pick(1, 9);
  s.n = pick(1, 2);
  s.kernel_h = pick(1, 4);
  s.kernel_w = pick(1, 4);
  s.stride_h = pick(1, 3);
  s.stride_w = pick(1, 3);
  s.dilate_y = pick(1, 3);
  s.dilate_x = pick(1, 3);
  s.pad_y = pick(-1, 2);
  s.pad_x = pick(-1, 2);
  // At least the span of the dilated kernel, so that one window fits even without a border.
  s.h = s.dilate_y * (s.kernel_h - 1) + pick(1, 9);
  s.w = s.dilate_x * (s.kernel_w - 1) + pick(1, 40);
  s.bias = pick(0, 1) == 1;
  return s;
}

TEST(Convolution, GivesTheBitsOfTheLiteralLoop) {
  const Resource resource;
  std::mt19937 random(7);
  for (int i = 0; i < 300; ++i) {
    Shape s = RandomShape(random);
    SCOPED_TRACE(s);
    Json::Value description = Describe(s);
    // The seeds stay below 300 for the input and start at 1000 and 2000 for weights and bias, so
    // none is used twice.
    const Blob input = Noise(s.n, s.c, s.h, s.w, i);
    const std::vector<float> weights = Noise(1, 1, 1, s.weights(), i + 1000).values;
    const std::vector<float> bias = Noise(1, 1, 1, s.outputs, i + 2000).values;

    ZEMConvolution layer;
    layer.set_layer_type("ConvolutionIrregularKernel");
    ASSERT_EQ(ZEM_OK, layer.LoadParamJson(description, true));
    // This type has no word in front of its weights. The bias is appended even if the shape has
    // none, and must then have no effect on the result.
    std::istringstream file(Floats(weights) + Floats(bias));
    ASSERT_EQ(ZEM_OK, layer.LoadBin(file));
    ASSERT_EQ(ZEM_OK, layer.SyncParamToDev());
    ZEMLayer::Tensors inputs = {TensorOf(resource, input)};
    ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
    ASSERT_EQ(ZEM_OK, layer.Forward(resource.rt(), false, inputs, outputs));

    // The description was made before this, so the layer got the -1 itself and must treat it like
    // a pad of 0.
    s.pad_y = std::max(s.pad_y, 0);
    s.pad_x = std::max(s.pad_x, 0);
    ExpectBlob(Literal(s, input, weights, bias), BlobOf(resource, *outputs[0]), 0);
    // Ends the test at the first shape that differs instead of reporting up to 300 of them.
    if (HasFailure()) return;
  }
}

TEST(Convolution, ReadsEachTypeInItsOwnOrder) {
  const Blob rows = {1, 1, 3, 2, {1, 2, 3, 4, 5, 6}};
  const Blob ones = {1, 1, 9, 8, std::vector<float>(72, 1)};
  // With weights 1 and 10 one above the other, the first result is 1 + 10 * 3 = 31. In the second
  // case a pad of 1 and a stride of 2 visit rows -1, 1 and 3, of which only row 1 exists: 5, 3 * 3
  // + 5 = 14, 5.
  CheckLayers({
      // Height before width, in the kernel and in the border.
      {"ConvolutionIrregularKernel",
       "1 2 1 1 0 0 0 1 1 2",
       {rows},
       {{1, 1, 2, 2, {31, 42, 53, 64}}},
       Floats({1, 10}),
       R"({"output_channel": 1, "kernel_h": 2, "kernel_w": 1, "stride": 1, "pad": 0, "has_bias": 0, "group": 1, "dilate": 1, "weight_data_size": 2})"},
      {"ConvolutionIrregularKernel",
       "1 1 1 2 1 0 1 1 1 1",
       {rows},
       {{1, 1, 3, 1, {5, 14, 5}}},
       Floats({3, 5}),
       R"({"output_channel": 1, "kernel_h": 1, "kernel_w": 1, "stride_h": 2, "stride_w": 2, "pad_y": 1, "pad_x": 0, "has_bias": 1, "group": 1, "dilate_x": 1, "dilate_y": 1, "weight_data_size": 1})"},
      // Only here a word stands in front of the weights. A flag of 2 is none.
      {"Convolution",
       "1 2 1 0 2 1 4",
       {rows},
       {{1, 1, 2, 1, {4321, 6543}}},
       Word(7) + Floats({1, 10, 100, 1000}),
       R"({"output_channel": 1, "kernel": 2, "stride": 1, "pad": 0, "has_bias": 2, "group": 1, "weight_data_size": 4, "platform": "any"})"},
      // A single element has nothing to spread.
      {"ConvolutionDilated",
       "1 1 1 0 0 1 0 1",
       {rows},
       {{1, 1, 3, 2, {2, 4, 6, 8, 10, 12}}},
       Floats({2}),
       R"({"output_channel": 1, "kernel": 1, "stride": 1, "pad": 0, "has_bias": 0, "group": 1, "dilate": 0, "weight_data_size": 1})"},
      // Three elements two apart: 9 rows have room for three windows in steps of 2, 8 for two.
      {"ConvolutionDilated",
       "1 3 2 0 0 1 2 9",
       {ones},
       {{1, 1, 3, 2, std::vector<float>(6, 9)}},
       Floats(std::vector<float>(9, 1)),
       R"({"output_channel": 1, "kernel": 3, "stride": 2, "pad": 0, "has_bias": 0, "group": 1, "dilate_x": 2, "dilate_y": 2, "weight_data_size": 9})"},
  });
}

TEST(Convolution, RefusesWhatDoesNotFit) {
  // The leading word is not one of the 100 weights. Asking for 101 is therefore one too many, and
  // 100 with a bias leaves none for it.
  const std::string weights = Word(0) + Floats(std::vector<float>(100, 1));
  const Blob two_channels = Noise(1, 2, 4, 4);
  const struct {
    const char* params;  // outputs, kernel, stride, pad, bias, group, weights
    ZEMErrorCode_ code;
  } cases[] = {
      {"1 3 1 0 0 1 18", ZEM_OK},
      {"1 3 1 0 0 1 20", ZEM_OK},
      {"1 3 1 0 0 1 17", ZEM_FAILED},  // one weight short
      {"1 5 2 0 0 1 50", ZEM_FAILED},  // a window larger than the picture
      {"3 1 1 0 0 3 3", ZEM_FAILED},   // groups that don't divide the inputs,
      {"3 1 1 0 0 2 3", ZEM_FAILED},   // or the outputs
      {"1 3 1 2147483647 0 1 18", ZEM_FAILED},
      {"1 3 0 0 0 1 18", ZEM_PARAM_FAILED},
      {"1 0 1 0 0 1 18", ZEM_PARAM_FAILED},
      {"1 3 1 0 0 0 18", ZEM_PARAM_FAILED},
      {"-1 3 1 0 0 1 18", ZEM_PARAM_FAILED},
      {"1 3 1 0 0 1 -18", ZEM_PARAM_FAILED},
      {"1 3 1 0 0 1", ZEM_PARAM_FAILED},
      {"1 3 1 0 0 1 101", ZEM_MODEL_FILE_FAILED},
      {"1 3 1 0 1 1 100", ZEM_MODEL_FILE_FAILED},  // nothing left for the bias
  };
  // Two channels and a 3x3 kernel need 18 weights; 20 are accepted, 17 are not. Counts are
  // compared only in the run, hence ZEM_FAILED, while a kernel, stride or group of 0 is already
  // refused on loading.
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({"Convolution", c.params, {two_channels}, {}, weights})) << c.params;
  }
}

TEST(Convolution, NeedsItsPaddingTensorAndItsWeights) {
  const Resource resource;
  const LogLines log;
  ZEMConvolution layer;
  std::list<std::string> tokens = {"1", "1", "1", "0", "0", "1", "1", "the next layer's"};
  layer.set_layer_type("Convolution");
  ASSERT_EQ(ZEM_OK, layer.LoadParam(tokens, true));
  // Text parameters are taken from the front of the list. Seven belong to this type, and what
  // follows must stay for the next layer.
  EXPECT_EQ(1u, tokens.size());
  ZEMLayer::Tensors inputs = {TensorOf(resource, Noise(1, 1, 2, 2))};
  ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
  // Parameters alone are not enough: before SyncParamToDev there is no padding tensor, and Forward
  // reports that.
  EXPECT_EQ(ZEM_NO_DATA, layer.Forward(resource.rt(), true, inputs, outputs));
  EXPECT_TRUE(log.Has("|zem.ZEMConvolution|zemconvolution:"));
  ASSERT_EQ(ZEM_OK, layer.SyncParamToDev());
  // With true, Forward sets the output's sizes without needing weights; with false, below, it
  // fails because LoadBin was not called.
  EXPECT_EQ(ZEM_OK, layer.Forward(resource.rt(), true, inputs, outputs));
  EXPECT_EQ(2, outputs[0]->w());
  EXPECT_EQ(ZEM_FAILED, layer.Forward(resource.rt(), false, inputs, outputs));
}

}  // namespace
}  // namespace zem::test
