/*
 * Checks two layers that do the work of several, MBMSBlock and SENetBlock, against a net made of
 * the single layers. RunSteps writes the JSON description of such a net, runs it and returns its
 * output, which the block must then reproduce exactly from the same weights and input. The second
 * test takes away weights or parameter keys and expects the code and the log line that belong to
 * the part that fails.
 */
#include <gtest/gtest.h>

#include "tests/device_support.h"
#include "tests/net_harness.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

// {"Concat", "one two", "out", R"({"axis": 1})"}
struct Step {
  std::string type;
  std::vector<std::string> inputs;
  std::string output;
  // HSigmoid and Concat are given no parameters below and run with this empty object.
  std::string params = "{}";
};

// The results of these layers as a net of their own. "in" goes in and "out" comes out.
Blob RunSteps(const std::vector<Step>& steps, const std::string& weights, const Blob& input) {
  std::string layers = R"({"layer_type": "Input", "layer_name": "input", "input_blob_cnt": 0,
      "output_blob_cnt": 1, "input_blobs": [], "output_blobs": ["in"], "layer_param": {}})";
  // The layers keep the order of the steps. Block and net get the same weights string, so the
  // steps must be listed in the order in which the block reads its weights.
  for (const Step& step : steps) {
    std::string inputs;
    for (const std::string& blob : step.inputs) {
      inputs += (inputs.empty() ? "\"" : ", \"") + blob + "\"";
    }
    layers += R"(, {"layer_type": ")" + step.type + R"(", "layer_name": "make_)" + step.output +
              R"(", "input_blob_cnt": )" + std::to_string(step.inputs.size()) +
              R"(, "output_blob_cnt": 1, "input_blobs": [)" + inputs + R"(], "output_blobs": [")" +
              step.output + R"("], "layer_param": )" + step.params + "}";
  }
  const Net net = {
      "{\"layer_cnt\": " + std::to_string(steps.size() + 1) + ", \"layer_info\": [" + layers + "]}",
      {"in"},
      {"out"},
      weights};
  std::vector<Blob> outputs;
  EXPECT_EQ(ZEM_OK, RunNet(net, {input}, outputs));
  // EXPECT doesn't leave the function, so a net that fails gives an empty Blob here instead of an
  // access to an empty vector.
  return outputs.empty() ? Blob() : outputs[0];
}

// Pad 1 with kernel 3 and pad 2 with kernel 5 both keep the height and width, so the branches can
// be joined. With 4 groups on 4 channels each filter sees one channel, which makes 4 * 3 * 3 = 36
// and 4 * 5 * 5 = 100 weights. The M_ keys describe the second branch; kSecondBranch repeats their
// values without the prefix, as the single layers read them.
constexpr char kBranches[] = R"({"output_channel": 4, "kernel": 3, "stride": 1, "pad": 1,
    "has_bias": 1, "group": 4, "weight_data_size": 36, "num_slope": 4, "M_output_channel": 4,
    "M_kernel": 5, "M_stride": 1, "M_pad": 2, "M_has_bias": 0, "M_group": 4,
    "M_weight_data_size": 100, "M_num_slope": 1,
    "axis": 2, "M_dilate": 2})";  // these two are nobody's
constexpr char kSecondBranch[] = R"({"output_channel": 4, "kernel": 5, "stride": 1, "pad": 2,
    "has_bias": 0, "group": 4, "weight_data_size": 100, "num_slope": 1})";

// Its second convolution could take the first one's rows, if that were its input.
constexpr char kPointBranches[] = R"({"output_channel": 4, "kernel": 3, "stride": 1, "pad": 1,
    "has_bias": 1, "group": 4, "weight_data_size": 36, "num_slope": 4, "M_output_channel": 6,
    "M_kernel": 1, "M_stride": 1, "M_pad": 0, "M_has_bias": 0, "M_group": 1,
    "M_weight_data_size": 24, "M_num_slope": 1})";
// One group and a 1 x 1 kernel: 6 outputs times 4 input channels make 24 weights.
constexpr char kPointBranch[] = R"({"output_channel": 6, "kernel": 1, "stride": 1, "pad": 0,
    "has_bias": 0, "group": 1, "weight_data_size": 24, "num_slope": 1})";

constexpr char kSqueeze[] = R"({"pooling_type": 1, "kernel_size": 0, "stride": 0, "pad": 0,
    "global_pooling": 1, "w_dim": 0, "h_dim": 1, "c_dim": 2, "num_input": 6, "num_output": 2,
    "has_bias": 0, "slope": 0.1, "op_type": 0, "M_num_input": 2, "M_num_output": 6,
    "M_has_bias": 0})";
constexpr char kSecondLinear[] = R"({"num_input": 2, "num_output": 6})";

TEST(BlockLayers, EqualTheSameLayersInANet) {
  // The longest row, kBranches, reads 36 weights, 4 biases, 4 slopes, 100 weights and 1 slope, 145
  // in all, so 200 values are enough.
  const std::string weights = Floats(InHalves(Noise(1, 1, 1, 200, 3)).values);
  // Concat gets no parameters, so the stray "axis" in kBranches reaches the block but not the
  // layer it is compared with.
  const auto branches = [](const char* first, const char* second) -> std::vector<Step> {
    return {{"Convolution", {"in"}, "a", first},
            {"PReLU", {"a"}, "b", first},
            {"Convolution", {"in"}, "c", second},
            {"PReLU", {"c"}, "d", second},
            {"Concat", {"b", "d"}, "out"}};
  };
  const struct {
    const char* type;
    const char* params;
    std::vector<Step> steps;
    Blob input;
  } cases[] = {
      {"MBMSBlock", kBranches, branches(kBranches, kSecondBranch), InHalves(Noise(2, 4, 6, 11))},
      {"MBMSBlock", kPointBranches, branches(kPointBranches, kPointBranch),
       InHalves(Noise(2, 4, 6, 11))},
      {"SENetBlock",
       kSqueeze,
       {{"Pooling", {"in"}, "a", kSqueeze},
        {"Permute", {"a"}, "b", kSqueeze},
        {"Linear", {"b"}, "c", kSqueeze},
        {"ReLU", {"c"}, "d", kSqueeze},
        {"Linear", {"d"}, "e", kSecondLinear},
        {"Permute", {"e"}, "f", kSqueeze},
        {"HSigmoid", {"f"}, "g"},
        {"Eltwise", {"in", "g"}, "out", kSqueeze}},
       Noise(2, 6, 5, 7)},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.type);
    const Blob expected = RunSteps(c.steps, weights, c.input);
    const LayerCase row = {c.type, "", {c.input}, {expected}, weights, c.params};
    CheckLayers({row}, 0);
    // The first call of a fresh engine, whose memory must suffice.
    const LogLines log;
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, RunNet(NetOf(row), {c.input}, outputs));
    ExpectBlob(expected, outputs[0], 0);
    EXPECT_FALSE(log.Has("the remain size is"));
  }
}

TEST(BlockLayers, RefuseWhatDoesNotFit) {
  // The quotes are part of the search, so "num_slope" wouldn't be found inside "M_num_slope". The
  // key must be present: otherwise find gives npos and replace throws.
  const auto without = [](std::string params, const std::string& key) {
    return params.replace(params.find("\"" + key + "\""), key.size() + 2, "\"unknown\"");
  };
  // SENetBlock needs 6 * 2 weights for the first linear layer, then 2 * 6 weights and 6 biases for
  // the second, 30 floats in all. Cutting off 4 bytes leaves 29, and out_linear, the last to read,
  // fails. For MBMSBlock even the full 30 are too few, as its first convolution wants 36.
  const std::string all = Floats(std::vector<float>(12 + 12 + 6));
  const struct {
    const char* type;
    std::string text;
    std::string json;
    std::string weights;
    ZEMErrorCode_ code;
    const char* line;
  } cases[] = {
      {"SENetBlock", "", kSqueeze, all, ZEM_OK, ""},
      {"SENetBlock", "", kSqueeze, all.substr(4), ZEM_MODEL_FILE_FAILED,
       "load out_linear bin failed"},
      {"SENetBlock", "", without(kSqueeze, "slope"), all, ZEM_PARAM_FAILED,
       "load relu param failed"},
      {"SENetBlock", "1", "", all, ZEM_PARAM_FAILED, "can not load from .param file"},
      {"MBMSBlock", "", kBranches, all, ZEM_MODEL_FILE_FAILED, "load dwconv3_3 bin failed"},
      {"MBMSBlock", "", without(kBranches, "M_num_slope"), all, ZEM_PARAM_FAILED,
       "load _prelu5_5 param failed"},
      {"MBMSBlock", "1", "", all, ZEM_PARAM_FAILED, "can not load from .param file"},
  };
  for (const auto& c : cases) {
    const LogLines log;
    EXPECT_EQ(c.code, TryLayer({c.type, c.text, {Noise(1, 6, 3, 3)}, {}, c.weights, c.json}))
        << c.type << " " << c.line;
    EXPECT_TRUE(log.Has(c.line)) << c.type << " " << c.line;
  }
}

}  // namespace
}  // namespace zem::test
