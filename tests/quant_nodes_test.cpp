/*
 * Checks how the net parser places conversion nodes between fp32 and quantised layers, swaps
 * layers that a mode cannot run, hands scales on and removes Splits. The layers are bare probes
 * that differ only in the quantisation they claim to support. Most tests read a short text net
 * with Read, which numbers the scales by layer and output, call one step of the parser through
 * Parser, and compare the list of layers with the lines that Describe gives. The scale test
 * instead loads a whole engine, and its probes note what they were handed in a static map.
 */
#include <map>

#include <gmock/gmock.h>

#include "tests/net_harness.h"
#include "tests/net_parse_support.h"
#include "tests/test_support.h"
#include "zem/layers/quant/zemdequant.h"
#include "zem/layers/quant/zemquant.h"

namespace zem {
namespace {

using test::Creator;
using test::Describe;
using testing::ElementsAre;
using testing::ElementsAreArray;

using Lines = std::vector<std::string>;

// Says that it is int8 but does not claim dynamic quantisation, so it is the one that a dynamic
// int8 net has to replace.
struct Int8Layer : ZEMLayer {
  Int8Layer() { is_int8_layer_ = true; }
};

// Counts as int8 like its base, and stays in a dynamic net as well.
struct DynamicInt8Layer : Int8Layer {
  bool is_support_dynamic_quantize() override { return true; }
};

// Not marked as an int8 layer: it only claims int8 weights with fp32 activations.
struct WeightsInt8Layer : ZEMLayer {
  bool is_support_wts_int8_act_fp32_quantize() override { return true; }
};

struct Uint8Layer : ZEMLayer {
  Uint8Layer() { is_uint8_layer_ = true; }
  bool is_support_u8_static_quantize() override { return true; }
};

// The parser's own creators, apart from the process-wide registry. A test can thus tell a layer
// made here from one that the registry put in its place.
const LayerCreatorMap kCreators = {
    {"Input", Creator<ZEMLayer>(0, 1)},           {"Fp32", Creator<ZEMLayer>(1, 1)},
    {"Int8", Creator<Int8Layer>(1, 1)},           {"Dynamic", Creator<DynamicInt8Layer>(1, 1)},
    {"Weights", Creator<WeightsInt8Layer>(1, 1)}, {"Uint8", Creator<Uint8Layer>(1, 1)},
    {"Split", Creator<ZEMLayer>(1, 1)},
};

// Makes the node steps and the dynamic flag of the base class public, so that tests can call one
// step alone.
struct Parser : ZEMTextNetParse {
  explicit Parser(ZEMRunningMode_ mode) : ZEMTextNetParse(kCreators, mode) {}
  using ZEMNetParse::AddQuantNode;
  using ZEMNetParse::AddQuantNode4U8;
  using ZEMNetParse::dynamic_quantization_;
};

// Without the filter's replacements, which need the process-wide registry.
ZEMNetParse::Layers Read(const std::string& lines) {
  // The header takes its layer count from the line ends, so the last line needs one too: four
  // lines give "4 0".
  std::istringstream stream(std::to_string(std::count(lines.begin(), lines.end(), '\n')) + " 0\n" +
                            lines);
  ZEMNetParse::Layers layers;
  EXPECT_EQ(Parser(ZEMRUNNINGMODE_C).Parse(stream, "", nullptr, layers), ZEM_OK);
  // Scales and zero points that tell which layer and which output they come from.
  for (size_t i = 0; i < layers.size(); ++i) {
    // Layer 2's second output gets 21 and layer 3's first gets 30. The numbers follow the list
    // after parsing, when Splits are already gone.
    for (size_t k = 0; k < layers[i]->output_blobs().size(); ++k) {
      layers[i]->add_output_scale(10 * i + k);
    }
    // One zero point per layer, 103 for layer 3, whatever the number of its outputs.
    layers[i]->set_output_uint8_zero_point({static_cast<uint8_t>(100 + i)});
  }
  return layers;
}

TEST(QuantNodes, StandWhereInt8AndFp32Meet) {
  // In the first net `a` and `b` both end in a node called Dequant_0, so node names need not be
  // unique. In the second, `a` is requested twice and `none` has no producer; neither adds a node
  // nor fails the call. One Dequant node serves both fp32 readers of `b`.
  const struct {
    const char* net;
    std::vector<std::string> outputs;
    Lines result;
  } cases[] = {
      {"Input in 0 1 x\n"
       "Int8 conv1 1 1 x a\n"
       "Fp32 r 1 1 a r\n"
       "Int8 conv2 1 1 r b\n",
       {"b"},
       {"Input in: > x", "Quant Quant_1: x > x_quant", "Int8 conv1: x_quant > a",
        "Dequant Dequant_0: a > a_dequant", "Fp32 r: a_dequant > r", "Quant Quant_2: r > r_quant",
        "Int8 conv2: r_quant > b_fordequant", "Dequant Dequant_0: b_fordequant > b"}},
      // A requested output that is read on: int8 layers take the codes, fp32 layers the result.
      {"Int8 a 1 1 a0 a\n"
       "Int8 b 2 1 a a b\n"
       "Fp32 c 1 1 a c\n"
       "Fp32 d 1 1 b d\n"
       "Fp32 e 1 1 b e\n",
       {"a", "c", "a", "none"},
       {"Int8 a: a0 > a_fordequant", "Dequant Dequant_0: a_fordequant > a",
        "Int8 b: a_fordequant a_fordequant > b", "Dequant Dequant_1: b > b_dequant",
        "Fp32 c: a > c", "Fp32 d: b_dequant > d", "Fp32 e: b_dequant > e"}},
  };
  for (const auto& c : cases) {
    ZEMNetParse::Layers layers = Read(c.net);
    ASSERT_EQ(Parser(ZEMRUNNINGMODE_C_INT8).AddQuantNode(c.outputs, true, layers), ZEM_OK);
    EXPECT_THAT(Describe(layers), ElementsAreArray(c.result));
    for (const std::shared_ptr<ZEMLayer>& layer : layers) {
      // The `true` passed to AddQuantNode is expected to reach the inserted nodes and to leave the
      // net's own layers as they were.
      const bool node =
          dynamic_cast<ZEMQuant*>(layer.get()) || dynamic_cast<ZEMDequant*>(layer.get());
      EXPECT_EQ(layer->dynamic_quantization(), node) << layer->name();
    }
  }
}

// The fp32 layer of the net below with its nodes, between the other lines.
Lines Fenced(Lines lines, int number, const Lines& behind) {
  // The two Quant nodes stand behind `cut` in reverse, `s` before `r`. `number` belongs to the
  // Dequant node in front: 1 in the case where `b` gets a Dequant_0, and 0 in the others that use
  // this.
  lines.insert(
      lines.end(),
      {"DEQUANT_NHWC4_U8_TO_NCHW_FP32 U8Dequant_" + std::to_string(number) + ": a > a_to_dequant",
       "Fp32 cut: a_to_dequant > r s", "QUANT_NHWC4_U8_TO_NCHW_FP32 U8Quant_1: s > s_to_quant",
       "QUANT_NHWC4_U8_TO_NCHW_FP32 U8Quant_0: r > r_to_quant"});
  lines.insert(lines.end(), behind.begin(), behind.end());
  return lines;
}

TEST(QuantNodes, FollowTheHostsTypesInUint8Nets) {
  // The fp32 layer in the middle needs nodes on both sides whatever the host's types. `b` is an
  // output that `more` reads on, so `more` must keep getting codes when `b` itself becomes floats.
  const char kNet[] =
      "Input in 0 1 x\n"
      "Uint8 conv1 1 1 x a\n"
      "Fp32 cut 1 2 a r s\n"
      "Uint8 conv2 2 1 r s b\n"
      "Uint8 more 1 1 b c\n";
  // The net as it was read. Types that are refused must leave it like this, with no node half
  // inserted.
  const Lines sound = {"Input in: > x", "Uint8 conv1: x > a", "Fp32 cut: a > r s",
                       "Uint8 conv2: r s > b", "Uint8 more: b > c"};
  // From 34 to 35 nothing is added at the ends of the net. From 36 to 36 the end nodes are
  // appended to the list, so U8Quant stands behind conv1, which reads its output; elsewhere a node
  // stands right behind the producer of its blob.
  const struct {
    int input_type;
    int output_type;
    ZEMErrorCode_ code;
    Lines result;
  } cases[] = {
      {34, 35, ZEM_OK,
       Fenced({"Input in: > x", "Uint8 conv1: x > a"}, 0,
              {"Uint8 conv2: r_to_quant s_to_quant > b", "Uint8 more: b > c"})},
      {36, 36, ZEM_OK,
       Fenced(
           {"Input in: > x", "Uint8 conv1: x_qat_0 > a"}, 0,
           {"Uint8 conv2: r_to_quant s_to_quant > b_to_dequant_0", "Uint8 more: b_to_dequant_0 > c",
            "U8Quant x_qat_0_layer: x > x_qat_0", "U8Dequant b_to_dequant_0: b_to_dequant_0 > b"})},
      {34, 1, ZEM_OK,
       Fenced({"Input in: > x", "Uint8 conv1: x > a"}, 1,
              {"Uint8 conv2: r_to_quant s_to_quant > b_to_dequant",
               "DEQUANT_NHWC4_U8_TO_NCHW_FP32 Dequant_0: b_to_dequant > b",
               "Uint8 more: b_to_dequant > c"})},
      {1,
       1,
       ZEM_OK,
       {"Input in: > x", "QUANT_NHWC4_U8_TO_NCHW_FP32 U8Quant_0: x > x_to_quant",
        "Uint8 conv1: x_to_quant > a",
        "DEQUANT_NHWC4_U8_TO_NCHW_FP32 U8Dequant_1: a > a_to_dequant",
        "Fp32 cut: a_to_dequant > r s", "QUANT_NHWC4_U8_TO_NCHW_FP32 U8Quant_2: s > s_to_quant",
        "QUANT_NHWC4_U8_TO_NCHW_FP32 U8Quant_1: r > r_to_quant",
        "Uint8 conv2: r_to_quant s_to_quant > b_to_dequant",
        "DEQUANT_NHWC4_U8_TO_NCHW_FP32 Dequant_0: b_to_dequant > b",
        "Uint8 more: b_to_dequant > c"}},
      {4, 1, ZEM_INVALID_ARGUMENT, sound},
      {1, 4, ZEM_INVALID_ARGUMENT, sound},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::to_string(c.input_type) + " to " + std::to_string(c.output_type));
    ZEMNetParse::Layers layers = Read(kNet);
    // `b` is requested twice, yet the results hold a single node for it.
    EXPECT_EQ(
        Parser(ZEMRUNNINGMODE_QAT_C_UINT8)
            .AddQuantNode4U8({"x"}, {"b", "b"}, layers, static_cast<ZEMDataType_>(c.input_type),
                             static_cast<ZEMDataType_>(c.output_type)),
        c.code);
    EXPECT_THAT(Describe(layers), ElementsAreArray(c.result));
    // Every node has the numbers of the very blob that it converts.
    for (const std::shared_ptr<ZEMLayer>& layer : layers) {
      // Only the case from 1 to 1 has this node. It converts `s`, the second output of layer 2,
      // hence 10 * 2 + 1 = 21; the 20 of `r` would show a mix-up of outputs.
      if (layer->name() == "U8Quant_2") {
        EXPECT_THAT(layer->input_scale(), ElementsAre(21));
        EXPECT_THAT(layer->output_scale(), ElementsAre(21));
      }
      // Converts `b`, the only output of layer 3, which has scale 30 and zero point 100 + 3.
      if (layer->name() == "Dequant_0") {
        EXPECT_THAT(layer->output_scale(), ElementsAre(30));
        EXPECT_THAT(layer->output_uint8_zero_point(), ElementsAre(103));
      }
    }
  }
  // An input name that no layer produces fails the call, and the log has to name it.
  ZEMNetParse::Layers layers = Read(kNet);
  test::LogLines log;
  EXPECT_EQ(Parser(ZEMRUNNINGMODE_QAT_C_UINT8)
                .AddQuantNode4U8({"nothing"}, {"b"}, layers, ZEM_FP32_NHWC, ZEM_FP32_NHWC),
            ZEM_FAILED);
  EXPECT_TRUE(log.Has("get prod layer for nothing failed"));
}

TEST(QuantNodes, LayersThatCannotRunQuantisedBecomeFp32) {
  // A type of its own, so that a dynamic_cast tells replaced layers from the parser's.
  struct Replacement : ZEMLayer {};
  // Registered for the plain fp32 mode, which is where replacements for the other modes come from.
  // Even Fp32 gets one, so that needless replacing shows as well.
  for (const char* type : {"Int8", "Dynamic", "Weights", "Uint8", "Fp32"}) {
    ZEMLayerRegistry::ShareRegistry()->RegisterLayer(ZEMRUNNINGMODE_C, type,
                                                     Creator<Replacement>(1, 1));
  }
  // Static int8 replaces nothing, and dynamic int8 only the layer without dynamic support. The
  // modes with int8 weights and the uint8 mode keep just the one type that claims support, and
  // replace even Fp32.
  const struct {
    ZEMRunningMode_ mode;
    bool dynamic;
    Lines replaced;
  } cases[] = {
      {ZEMRUNNINGMODE_C, true, {}},
      {ZEMRUNNINGMODE_C_INT8, false, {}},
      {ZEMRUNNINGMODE_C_INT8, true, {"Int8"}},
      {ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32, false, {"Int8", "Dynamic", "Uint8", "Fp32"}},
      {ZEMRUNNINGMODE_C_NCxHWCx_WTS_INT8_ACT_FP32, false, {"Int8", "Dynamic", "Uint8", "Fp32"}},
      {ZEMRUNNINGMODE_QAT_C_UINT8, false, {"Int8", "Dynamic", "Weights", "Fp32"}},
  };
  for (const auto& c : cases) {
    Parser parser(c.mode);
    // Has to be set before Parse, which decides on the replacements.
    parser.dynamic_quantization_ = c.dynamic;
    std::istringstream stream(
        "5 0\nInt8 a 1 1 x a\nDynamic b 1 1 x b\nWeights c 1 1 x c\nUint8 d 1 1 x d\n"
        "Fp32 e 1 1 x e\n");
    ZEMNetParse::Layers layers;
    ASSERT_EQ(parser.Parse(stream, "", nullptr, layers), ZEM_OK);
    Lines replaced;
    for (const std::shared_ptr<ZEMLayer>& layer : layers) {
      // The replacement still carries the type from the text, which tells whose place it took.
      if (dynamic_cast<Replacement*>(layer.get())) replaced.push_back(layer->layer_type());
    }
    EXPECT_EQ(replaced, c.replaced) << c.mode;
  }
}

// Notes the scales that it would convert its weights with.
struct ScaleProbe : Int8Layer {
  // The engine creates the layers itself, so they leave their notes in a static map under their
  // names, where the test can find them.
  static std::map<std::string, std::vector<float>>& scales() {
    static std::map<std::string, std::vector<float>> scales;
    return scales;
  }
  // Runs while weights are loaded, so the scales must have arrived by then. It reads nothing from
  // the stream.
  ZEMErrorCode_ LoadBin(std::istream&) override {
    scales()[name()] = input_scale();
    return ZEM_OK;
  }
};

TEST(QuantNodes, HandScalesFromProducersToInt8Layers) {
  // The fp32 probe is registered only for the plain mode, though the net runs in int8 mode, so the
  // net has to take it from there.
  RegisterLayerCreator(ZEMRUNNINGMODE_C_INT8, Creator<ScaleProbe>(1, 1), "TestScales");
  RegisterLayerCreator(ZEMRUNNINGMODE_C, Creator<ZEMLayer>(1, 1), "Fp32Probe");
  // The table has no layer names and two entries of type TestScales, so entries can only be
  // matched in the order of the layers.
  const test::Net net{.text =
                          "Input in 0 1 x\n"
                          "TestScales first 1 1 x a\n"
                          "Fp32Probe middle 1 2 a r s\n"
                          "TestScales last 3 1 s a r b\n",
                      .inputs = {"x"},
                      .outputs = {"b"},
                      .weights = "-",
                      .mode = ZEMRUNNINGMODE_C_INT8,
                      .table = R"({"quant_table": [
                          {"layer_type": "Input", "output_scale": [2]},
                          {"layer_type": "TestScales", "output_scale": [3]},
                          {"layer_type": "Fp32Probe", "output_scale": [4, 5]},
                          {"layer_type": "TestScales", "output_scale": [6]}]})"};
  const test::Context ctx;
  const test::Engine engine(ctx, net, {test::Noise(1, 1, 2, 2)});
  EXPECT_THAT(ScaleProbe::scales()["first"], ElementsAre(2));
  // In the order of the layer's inputs: `s` is the second output of `middle` with 5, `a` comes
  // from `first` with 3, and `r` is the first output of `middle` with 4.
  EXPECT_THAT(ScaleProbe::scales()["last"], ElementsAre(5, 3, 4));
}

TEST(QuantNodes, SplitsGiveWayToTheirInput) {
  // The second Split stands before the one that feeds it.
  const ZEMNetParse::Layers layers = Read(
      "Input in 0 1 x\n"
      "Split late 1 2 y2 z1 z2\n"
      "Split early 1 2 x y1 y2\n"
      "Fp32 a 3 1 y1 z1 z2 a\n"
      "Fp32 b 2 1 a z2 b\n");
  // `z1` and `z2` lead to `y2` and that leads to `x`, so the chain is followed to its end although
  // `late` is read first.
  EXPECT_THAT(Describe(layers),
              ElementsAre("Input in: > x", "Fp32 a: x x x > a", "Fp32 b: a x > b"));
}

}  // namespace
}  // namespace zem
