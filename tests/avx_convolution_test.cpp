#include <cmath>
#include <cstring>
#include <initializer_list>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "layers/avx/conv_matrix.h"
#include "layers/avx/conv_rules.h"
#include "tests/net_harness.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

struct Shape {
  int inputs, outputs, group, kernel_h, kernel_w, stride_h, stride_w, pad_y, pad_x, dilate_y,
      dilate_x, height, width, pictures;
};

class Random {
 public:
  int Pick(int low, int high) { return static_cast<int>(engine_() % (high - low + 1)) + low; }
  // Mostly 1.
  int Rare(int high) { return Pick(0, 2) ? 1 : Pick(1, high); }

 private:
  std::mt19937 engine_{1};
};

// Every way of computing a convolution, and what lies between them.
Shape AnyShape(Random& random) {
  constexpr int kSizes[] = {1, 2, 3, 5, 7, 8, 9, 13, 16, 17, 57};
  Shape s{};
  s.group = random.Pick(0, 2) ? 1 : random.Pick(2, 9);
  const bool depthwise = s.group > 1 && random.Pick(0, 1);
  s.inputs = s.group * (depthwise ? 1 : random.Pick(1, 12));
  s.outputs = s.group * (depthwise ? 1 : random.Pick(1, 20));
  s.kernel_h = random.Pick(0, 1) ? 3 : random.Pick(1, 7);
  s.kernel_w = random.Pick(0, 3) ? s.kernel_h : random.Pick(1, 7);
  s.stride_h = random.Rare(5);
  s.stride_w = random.Pick(0, 3) ? s.stride_h : random.Pick(1, 5);
  s.dilate_y = random.Rare(3);
  s.dilate_x = random.Rare(3);
  s.pad_y = random.Pick(0, 3);
  s.pad_x = random.Pick(0, 1) ? s.pad_y : random.Pick(0, 3);
  const int rows = kSizes[random.Pick(0, 10)], columns = kSizes[random.Pick(0, 10)];
  s.height = (rows - 1) * s.stride_h + (s.kernel_h - 1) * s.dilate_y + 1 - 2 * s.pad_y;
  s.width = (columns - 1) * s.stride_w + (s.kernel_w - 1) * s.dilate_x + 1 - 2 * s.pad_x;
  s.pictures = random.Rare(2);
  return s;
}

LayerCase CaseOf(const Shape& s, uint32_t seed) {
  const int count = s.inputs / s.group * s.kernel_h * s.kernel_w;
  const Blob weights = Noise(1, s.outputs, 1, count, seed + 1);
  const Blob bias = Noise(1, 1, 1, s.outputs, seed + 2);
  std::string json = "{\"has_bias\":1";
  for (const auto& [key, value] : std::initializer_list<std::pair<const char*, int>>{
           {"output_channel", s.outputs},
           {"kernel_h", s.kernel_h},
           {"kernel_w", s.kernel_w},
           {"stride_h", s.stride_h},
           {"stride_w", s.stride_w},
           {"pad_y", s.pad_y},
           {"pad_x", s.pad_x},
           {"dilate_y", s.dilate_y},
           {"dilate_x", s.dilate_x},
           {"group", s.group},
           {"weight_data_size", s.outputs * count}}) {
    json += ",\"" + std::string(key) + "\":" + std::to_string(value);
  }
  return {"ConvolutionIrregularKernel",
          "",
          {Noise(s.pictures, s.inputs, s.height, s.width, seed)},
          {},
          Floats(weights.values) + Floats(bias.values),
          json + "}"};
}

TEST(AvxConvolution, AnyShapeGivesThePlainLayersResult) {
  Random random;
  for (uint32_t i = 0; i < 400; ++i) {
    const Shape shape = AnyShape(random);
    if (shape.height < 1 || shape.width < 1) continue;
    const LayerCase row = CaseOf(shape, 3 * i);
    std::vector<Blob> plain, fast;
    ASSERT_EQ(ZEM_OK, RunNet(NetOf(row), row.inputs, plain)) << row.json;
    ASSERT_EQ(ZEM_OK, RunNet(NetOf(row, ZEMRUNNINGMODE_AVX), row.inputs, fast)) << row.json;
    ExpectBlob(plain[0], fast[0], 1e-4);
    ASSERT_FALSE(HasFailure()) << row.json << " on " << shape.height << "x" << shape.width;
  }
}

TEST(AvxConvolution, EveryRuleIsReachedUnderItsName) {
  const struct {
    ConvGeometry geometry;  // kernel, stride, pad, dilation, groups of 8 channels
    int width;
    const char* name;
  } cases[] = {
      {{3, 3, 1, 1, 0, 0, 1, 2, 1}, 9, "ConvAVX3x3S1DilFMA"},
      {{3, 3, 1, 1, 0, 0, 2, 2, 8}, 9, "ConvAVX3x3S1DilDWFMA"},
      {{3, 1, 1, 1, 0, 0, 2, 1, 1}, 1, "ConvAVX3x1W1S1DilAVX"},
      {{1, 3, 1, 1, 0, 0, 1, 2, 1}, 9, "ConvAVX1x3S1DilFMA"},
      {{1, 7, 1, 1, 0, 0, 1, 2, 1}, 19, "ConvAVX1x7S1DilFMA"},
      {{3, 1, 2, 1, 0, 0, 1, 1, 8}, 1, "ConvAVXKx1W1DWFMA"},
      {{2, 1, 1, 1, 0, 0, 1, 1, 2}, 1, "ConvAVX2x1W1FMA"},
      {{3, 1, 1, 1, 1, 0, 1, 1, 1}, 1, "ConvAVX3x1W1FMA"},
      {{1, 1, 1, 1, 0, 0, 1, 1, 1}, 1, "ConvAVXKx1W1FMA"},
      {{2, 1, 1, 1, 0, 0, 1, 1, 1}, 9, "ConvAVX2x1S1FMA"},
      {{3, 1, 1, 1, 0, 1, 1, 1, 1}, 1, "ConvAVX3x1S1FMA"},
      {{1, 1, 1, 1, 0, 0, 1, 1, 1}, 9, "ConvAVX1x1S1MTFMA"},
      {{1, 1, 2, 2, 0, 0, 1, 1, 1}, 9, "ConvAVX1x1S2FMA"},
      {{1, 1, 1, 4, 0, 0, 1, 1, 1}, 9, "ConvAVXKx1SW4FMA"},
      {{3, 2, 2, 1, 0, 0, 1, 1, 1}, 2, "ConvAVX3x2W2S2AVX"},
      {{3, 2, 1, 1, 0, 0, 1, 1, 1}, 3, "ConvAVX3x2W3S1AVX"},
      {{3, 3, 1, 1, 1, 1, 1, 1, 1}, 9, "ConvAVX3x3S1FMA"},
      {{3, 3, 2, 2, 1, 1, 1, 1, 1}, 9, "ConvAVX3x3S2FMA"},
      {{3, 3, 1, 1, 1, 1, 1, 1, 8}, 9, "ConvAVX3x3S1DWFMA"},
      {{3, 3, 2, 2, 1, 1, 1, 1, 8}, 9, "ConvAVX3x3S2DWFMA"},
      {{1, 3, 1, 1, 0, 0, 1, 1, 1}, 9, "ConvAVX1x3S1FMA"},
      {{1, 3, 2, 1, 0, 0, 1, 1, 1}, 9, "ConvAVXKx3SW1FMA"},
      {{5, 5, 1, 1, 2, 2, 1, 1, 8}, 9, "ConvAVX5x5S1DWFMA"},
      {{5, 5, 2, 2, 2, 2, 1, 1, 8}, 9, "ConvAVX5x5S2DWFMA"},
      {{1, 5, 1, 2, 0, 0, 1, 1, 1}, 9, "ConvAVX1x5SW2FMA"},
      {{5, 5, 1, 2, 2, 2, 1, 1, 8}, 9, "ConvAVXKx5SW2FMA"},
      {{1, 7, 1, 1, 0, 0, 1, 1, 1}, 9, "ConvAVX1x7S1FMA"},
      {{7, 7, 3, 3, 0, 0, 1, 1, 1}, 9, "ConvAVXKx7SW3FMA"},
      {{3, 3, 5, 5, 0, 0, 1, 1, 1}, 9, ""},
      {{5, 5, 1, 1, 0, 0, 2, 2, 1}, 9, ""},
  };
  std::set<const ConvRule*> reached;
  for (const auto& c : cases) {
    const ConvRule& rule = SelectConvAVXKernel(c.geometry, 8, 8, c.width);
    EXPECT_EQ(c.name, rule.Name(c.geometry, true, true));
    reached.insert(&rule);
  }
  EXPECT_EQ(ConvRules().size(), reached.size());
  const ConvGeometry points = {1, 1, 1, 1, 0, 0, 1, 1, 1};
  EXPECT_EQ("ConvAVX1x1S1STAVX", SelectConvAVXKernel(points, 8, 8, 9).Name(points, false, false));
}

TEST(AvxConvolution, BiasSubsamplingAndProductMakeALayerAtStride2) {
  if (!UseAvx2()) GTEST_SKIP() << "the processor lacks AVX2";
  std::vector<float> input(2 * 3 * 8), matrix(2 * 2 * 8), output(16, NAN);
  for (size_t i = 0; i < input.size(); ++i) input[i] = static_cast<float>(i);
  const ZEMBuffFp32Proxy in = {{1, 2, 3, 5}, 8, 48, 24, 8, input.data()};
  const ZEMBuffFp32Proxy columns = {{1, 2, 2, 3}, 8, 32, 16, 8, matrix.data()};
  const ZEMBuffFp32Proxy out = {{1, 1, 2, 3}, 8, 16, 16, 8, output.data()};
  const float weights[] = {1, 100};
  ConvForms forms;
  forms.bias = {0.5};
  ConvAVXState state = {{1, 1, 2, 2, 0, 0, 1, 1, 1}, &forms, nullptr, 1};

  EXPECT_EQ(ZEM_OK, FillConvOutputWithBias(state, in, out, false));
  EXPECT_EQ(ZEM_OK, ConvAVXIm2col(in, columns, state));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT,
            ZEMgemm_avx(weights, columns.data, out.data, 1, 12, 2, 2, 16, 16, nullptr));
  EXPECT_EQ(ZEM_OK, ZEMgemm_avx(weights, columns.data, out.data, 1, 16, 2, 2, 16, 16, nullptr));
  EXPECT_EQ(0.5 + 2 + 100 * 26, output[1]);
  EXPECT_EQ(0.5 + 20 + 100 * 44, output[10]);
  EXPECT_EQ(0.5, output[15]);
  state.stride_h = 1;
  EXPECT_EQ(ZEM_FAILED, ConvAVXIm2col(in, columns, state));
}

// ---- whole nets

struct Layer {
  int outputs, kernel, stride;
  bool depthwise = false;
  bool pool = false;
};

Net NetOf(int channels, const std::vector<Layer>& layers, ZEMRunningMode_ mode) {
  Net net{"Input in 0 1 in\n", {"in"}, {}, "", mode, true};
  std::string from = "in";
  uint32_t seed = 1;
  const auto add = [&](const std::string& type, const std::string& params) {
    const std::string to = "b" + std::to_string(++seed);
    net.text += type + " " + to + " 1 1 " + from + " " + to + " " + params + "\n";
    from = to;
  };
  for (const Layer& layer : layers) {
    const int group = layer.depthwise ? channels : 1;
    const int products = channels / group * layer.kernel * layer.kernel;
    std::string params;
    for (const int value : {layer.outputs, layer.kernel, layer.stride, layer.kernel / 2, 1, group,
                            layer.outputs * products}) {
      params += std::to_string(value) + " ";
    }
    add("Convolution", params);
    Blob weights = Noise(1, layer.outputs, 1, products, seed);
    for (float& weight : weights.values) weight *= std::sqrt(6.0f / products);
    net.weights +=
        Word(0) + Floats(weights.values) + Floats(Noise(1, 1, 1, layer.outputs, seed).values);
    if (!layer.depthwise) add("ReLU", "0.1");
    if (layer.pool) add("Pooling", "0 2 2 0 0");
    channels = layer.outputs;
  }
  net.outputs = {from};
  return net;
}

Blob OutputOf(const Net& net, int threads, const Blob& input) {
  const Context context(threads);
  Engine engine(context, net, {input});
  std::vector<Blob> outputs;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(ZEM_OK, engine.Run({input}, outputs));
  return outputs.empty() ? Blob{} : outputs[0];
}

bool SameBits(const Blob& a, const Blob& b) {
  return a.values.size() == b.values.size() &&
         std::memcmp(a.values.data(), b.values.data(), a.values.size() * sizeof(float)) == 0;
}

TEST(AvxConvolution, SameBitsWithAnyNumberOfThreadsAndLanes) {
  const struct {
    int channels, height, width;
    std::vector<Layer> layers;
  } kNets[] = {
      {3, 64, 61, {{32, 3, 1}, {32, 3, 1}, {32, 5, 1}, {16, 1, 1}, {12, 3, 1}}},
      {3,
       150,
       131,
       {{16, 3, 1, false, true},
        {16, 3, 1, true},
        {32, 1, 1, false, true},
        {32, 3, 2, true},
        {32, 5, 1, true},
        {64, 1, 1, false, true},
        {64, 3, 1, true},
        {24, 1, 1}}},
      {1, 5, 257, {{16, 3, 1}, {32, 3, 2}, {32, 3, 1}}},
      {64, 7, 7, {{128, 3, 1}, {128, 3, 1}, {10, 1, 1}}},
  };
  for (const auto& row : kNets) {
    const Blob input = Noise(1, row.channels, row.height, row.width);
    const Net net = NetOf(row.channels, row.layers, ZEMRUNNINGMODE_AVX);
    const Blob one = OutputOf(net, 1, input);
    ExpectBlob(OutputOf(NetOf(row.channels, row.layers, ZEMRUNNINGMODE_C), 1, input), one, 1e-3);
    for (const int threads : {2, 3, 8}) EXPECT_TRUE(SameBits(one, OutputOf(net, threads, input)));
    const RuledOut eight_lanes({ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32});
    for (const int threads : {1, 4}) EXPECT_TRUE(SameBits(one, OutputOf(net, threads, input)));
  }
}

}  // namespace
}  // namespace zem::test
