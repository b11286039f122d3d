/*
 * Checks layers that fuse several steps into one by running the same steps as separate layers and
 * comparing both the results and the counted work. RunParts is the core: it feeds a chain of
 * layers from a single weight stream and hands the output of one to the next, so a chain of length
 * one runs the fused layer over the same path. What the separate layers give in C mode then
 * becomes the expected blob for CheckLayers and for a whole net. Further tests cover the batch
 * norm arithmetic, refused parameters with their log lines, timing under the convolution's name,
 * and layers that were given no weights.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

#include <json/reader.h>
#include <json/value.h>

#include "tests/blob_tensor.h"
#include "tests/device_support.h"
#include "tests/test_support.h"
#include "zem/core/zempublicfunc.h"
#include "zem/net/zemlayerreg.h"

namespace zem::test {
namespace {

// Keys for every layer that occurs here; each takes its own.
constexpr char kParams[] = R"({
    "output_channel": 3, "kernel": 3, "stride": 1, "pad": 1, "has_bias": 1, "group": 1,
    "weight_data_size": 54, "input_channel": 3, "input_channel_cnt": 3, "scale_bias": 1,
    "slope": 0.25, "num_slope": 3, "min": 1.5, "max": 2.5, "activation_type": "ACTIVATION",
    "M_output_channel": 4, "M_kernel": 1, "M_stride": 1, "M_pad": 0, "M_has_bias": 0,
    "M_group": 1, "M_weight_data_size": 12})";
// Describes the second convolution of SeparableConv as a layer of its own, so it must agree with
// the M_ keys of kParams. 4 outputs from 3 channels with a 1x1 kernel take 4 * 3 = 12 weights.
constexpr char kSecond[] = R"({"output_channel": 4, "kernel": 1, "stride": 1, "pad": 0,
    "has_bias": 0, "group": 1, "weight_data_size": 12})";

// The search is case-sensitive, so it passes over the key activation_type and finds the value. The
// 10 is the length of the word ACTIVATION; were that word not in kParams, replace would throw
// std::out_of_range.
std::string Params(const std::string& activation) {
  std::string params = kParams;
  return params.replace(params.find("ACTIVATION"), 10, activation);
}

// One step of a chain: the registered type and the JSON text that goes under layer_param.
struct Part {
  const char* type;
  std::string params;
};

// Layers by themselves, each into a tensor of its own, with weights from one stream.
Blob RunParts(const std::vector<Part>& parts, const std::string& weights, const Blob& input,
              LayerStats& work) {
  // Declared first and therefore destroyed last, after the layers and tensors that work with it.
  const Resource resource;
  const LayerCreatorMap creators =
      ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(ZEMRUNNINGMODE_C);
  // Shared by the whole chain: LoadBin starts where the previous layer stopped, so the parts must
  // stand in the order in which the fused layer reads its weights.
  std::istringstream stream(weights);
  ZEMLayer::Tensors tensors = {TensorOf(resource, input)};
  for (const Part& part : parts) {
    const std::shared_ptr<ZEMLayer> layer = creators.at(part.type)();
    // The type is set before anything is loaded, since one class can serve several types whose
    // parameters and weight files differ, as ZEMConvolution does.
    layer->set_layer_type(part.type);
    Json::Value description;
    std::istringstream(part.params) >> description["layer_param"];
    EXPECT_EQ(ZEM_OK, layer->LoadParamJson(description, true));
    EXPECT_EQ(ZEM_OK, layer->LoadBin(stream));
    EXPECT_EQ(ZEM_OK, layer->SyncParamToDev());
    ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
    EXPECT_EQ(ZEM_OK, layer->Forward(resource.rt(), false, tensors, outputs));
    // A counter for this layer alone, so that work becomes the sum over the chain whatever
    // CalcLayerGflops does with the value it is given.
    LayerStats own;
    EXPECT_EQ(ZEM_OK, layer->CalcLayerGflops(resource.rt(), tensors, outputs, own));
    work += own;
    tensors = outputs;
  }
  return BlobOf(resource, *tensors[0]);
}

// In text form the parameters of the steps simply follow one another: after those of the
// convolution, "3 0" belongs to TorchBn, "3 1" to Scale and 0.25 to ReLU. In JSON all steps read
// from the same object.
TEST(CompositeLayers, EqualTheirSeparateLayers) {
  InitLayerMap();
  const std::string params = Params("none");
  // Outputs, kernel, stride, pad, bias, group and weight count: 3 outputs * 2 inputs * 3 * 3 = 54
  // weights.
  const std::string conv = "3 3 1 1 1 1 54 ";
  const struct {
    const char* type;
    std::string text;
    std::string json;
    std::vector<Part> separate;
    // Channels of the input. The 54 weights of the convolution fit 2 channels, while
    // TorchBnScalePRelu begins with statistics for 3 and so needs 3.
    int inputs;
    bool counts;  // its work
  } cases[] = {
      {"ConvTorchBnScaleRelu",
       conv + "3 0 3 1 0.25",
       params,
       {{"Convolution", params}, {"TorchBn", params}, {"Scale", params}, {"ReLU", params}},
       2,
       true},
      {"ConvTorchBnScaleReluX",
       conv + "3 0 3 1 0.25",
       params,
       {{"Convolution", params}, {"TorchBn", params}, {"Scale", params}, {"ReLUX", params}},
       2,
       true},
      {"ConvTorchBnScale",
       conv + "3 0 3 1",
       params,
       {{"Convolution", params}, {"TorchBn", params}, {"Scale", params}},
       2,
       true},
      {"ConvolutionReLU",
       conv + "0.25",
       params,
       {{"Convolution", params}, {"ReLU", params}},
       2,
       true},
      {"TorchBnScalePRelu",
       "3 0 3 1 3",
       params,
       {{"TorchBn", params}, {"Scale", params}, {"PReLU", params}},
       3,
       false},
      {"ConvActivation", "", Params("Clip"), {{"Convolution", params}, {"Clip", params}}, 2, true},
      {"ConvActivation",
       "",
       Params("PReLU"),
       {{"Convolution", params}, {"PReLU", params}},
       2,
       true},
      {"ConvActivation", "", Params("ReLU"), {{"Convolution", params}}, 2, true},
      {"SeparableConv",
       "",
       Params("PReLU"),
       {{"Convolution", params}, {"PReLU", params}, {"Convolution", kSecond}},
       2,
       false},
      {"SeparableConv",
       "",
       Params("Clip"),
       {{"Convolution", params}, {"Clip", params}, {"Convolution", kSecond}},
       2,
       false},
  };
  // Variances must not be negative, everything else may be anything.
  Blob numbers = Noise(1, 1, 1, 100, 3);
  // The added 0.01 also keeps the variances away from zero, as batch norm divides by their root.
  for (float& number : numbers.values) number = std::fabs(number) + 0.01f;
  const std::string weights = Floats(InHalves(numbers).values);

  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.type) + " of " + std::to_string(c.separate.size()));
    Blob input = Noise(2, c.inputs, 5, 11, 4);
    // Scaled before InHalves, so that both sides receive exactly what InHalves returns and not a
    // multiple of it.
    for (float& value : input.values) value *= 3;
    input = InHalves(input);
    LayerStats separate_work;
    LayerStats work;
    const Blob expected = RunParts(c.separate, weights, input, separate_work);
    ExpectBlob(expected, RunParts({{c.type, c.json}}, weights, input, work), 0);
    // Where counts is false, the fused layer must report 0 in all three counters.
    EXPECT_EQ(c.counts ? separate_work.mac_cnt : 0, work.mac_cnt);
    EXPECT_EQ(c.counts ? separate_work.cmp_cnt : 0, work.cmp_cnt);
    EXPECT_EQ(c.counts ? separate_work.mul_cnt : 0, work.mul_cnt);

    LayerCase row = {c.type, c.text, {input}, {expected}, weights, c.json};
    // The JSON tells this row from the other ConvActivation rows. In C mode its result equals that
    // of the bare convolution, the single entry in separate, so values below zero have not been
    // cut off in expected.
    if (row.type == "ConvActivation" && row.json == Params("ReLU")) {
      // Only some modes know this activation here, and two refuse it.
      Blob rectified = expected;
      for (float& value : rectified.values) value = std::max(value, 0.0f);
      // These modes must return the rectified result: -0.5 becomes 0, while 0.5 stays.
      row.otherwise.push_back({{ZEMRUNNINGMODE_AVX_NC4HW4, ZEMRUNNINGMODE_FMA_NC8HWC8_FP32,
                                ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32},
                               ZEM_OK,
                               {rectified}});
      row.otherwise.push_back({{ZEMRUNNINGMODE_D3D_FP32, ZEMRUNNINGMODE_D3D_FP16}, ZEM_FAILED});
      row.otherwise.push_back(
          {{ZEMRUNNINGMODE_D3D_TEX3D_FP32, ZEMRUNNINGMODE_D3D_TEX3D_FP16}, ZEM_OK, {rectified}});
    }
    CheckLayers({row});
    // The first call of a fresh engine, whose memory must suffice.
    const LogLines log;
    std::vector<Blob> outputs;
    // ASSERT and not EXPECT, because outputs[0] is read next.
    ASSERT_EQ(ZEM_OK, RunNet(NetOf(row), {input}, outputs));
    ExpectBlob(expected, outputs[0], 0);
    EXPECT_FALSE(log.Has("the remain size is"));
  }
}

// Works out (x - mean) / sqrt(variance + eps) for three channels of two values. With eps 5, the
// value 5 in channel 0 gives (5 - 1) / sqrt(4 + 5) = 1.33; with 1e-5, the 103 in channel 2 gives
// almost (103 - 3) / 4 = 25.
TEST(CompositeLayers, NormaliseWithTheirStatistics) {
  const Blob input = {1, 3, 1, 2, {1, 5, -2, 2, 0, 103}};
  const auto expected = [&](double eps) {
    Blob output = input;
    for (int i = 0; i < 6; ++i) {
      const int ch = i / 2;
      output.values[i] =
          static_cast<float>((input.values[i] - (ch + 1)) / std::sqrt((ch + 2) * (ch + 2) + eps));
    }
    return output;
  };
  // Three means, then three variances; they must match ch + 1 and the square of ch + 2 above.
  const std::string statistics = Floats({1, 2, 3, 4, 9, 16});
  // TorchBn is given no eps and must use 1e-5 by itself, while TorchBnFixedParam takes it from its
  // parameters.
  CheckLayers({
      {"TorchBn", "3 0", {input}, {expected(1e-5)}, statistics, R"({"input_channel": 3})"},
      {"TorchBnFixedParam",
       "",
       {input},
       {expected(5)},
       statistics,
       R"({"input_channel": 3, "eps": 5})"},
  });
}

// The code tells at which stage a case is refused: ZEM_PARAM_FAILED when parameters are absent or
// out of range, ZEM_MODEL_FILE_FAILED when the weights run out, ZEM_FAILED when everything loads
// but does not fit together in the run.
TEST(CompositeLayers, RefuseWhatDoesNotFit) {
  // The rows count on there being 100 floats. TorchBn with 51 channels wants 51 means and 51
  // variances, 102 in all. In "2 0 60 1 2" the 4 statistics and 60 scales still fit, but the 60
  // biases do not.
  const std::string weights = Floats(std::vector<float>(100, 1));
  const std::string conv = "3 3 1 1 0 1 54 ";
  // Changes the first occurrence only, which decides what is hit: "activation" is the start of a
  // key, and the search for size 12 passes over the first convolution's 54 to reach
  // M_weight_data_size. Text that is not found makes replace throw.
  const auto with = [](const std::string& params, const std::string& old, const std::string& now) {
    std::string changed = params;
    return changed.replace(changed.find(old), old.size(), now);
  };
  const struct {
    const char* type;
    std::string text;
    std::string json;
    ZEMErrorCode_ code;
    const char* line;
  } cases[] = {
      {"TorchBn", "2 0", "", ZEM_OK, ""},
      {"TorchBn", "1 0", "", ZEM_FAILED, "zem.ZEMScale|zemscale"},  // fewer than channels
      {"TorchBn", "0 0", "", ZEM_PARAM_FAILED, ""},
      {"TorchBn", "-1 0", "", ZEM_PARAM_FAILED, ""},
      {"TorchBn", "2", "", ZEM_PARAM_FAILED, ""},
      {"TorchBn", "51 0", "", ZEM_MODEL_FILE_FAILED, ""},
      {"TorchBnScalePRelu", "2 0 2 1 2", "", ZEM_OK, ""},
      {"TorchBnScalePRelu", "2 0 2 1", "", ZEM_PARAM_FAILED, "load prelu param failed"},
      {"TorchBnScalePRelu", "2 0 60 1 2", "", ZEM_MODEL_FILE_FAILED, "load scale bin failed"},
      {"TorchBnScalePRelu", "2 0 1 1 2", "", ZEM_FAILED, "forward _scale failed"},
      {"ConvTorchBnScaleRelu", conv + "3 0 3 0 0", "", ZEM_OK, ""},
      {"ConvTorchBnScaleRelu", conv + "2 0 3 0 0", "", ZEM_FAILED, "forward bn failed"},
      {"ConvTorchBnScaleRelu", conv + "3 0 3 0", "", ZEM_PARAM_FAILED, "load relu param failed"},
      {"ConvActivation", conv, "", ZEM_PARAM_FAILED, ""},  // not in text
      {"ConvActivation", "", with(kParams, "activation", "a"), ZEM_PARAM_FAILED, ""},
      {"ConvActivation", "", with(Params("Clip"), "min", "m"), ZEM_PARAM_FAILED,
       "load clip param failed"},
      {"SeparableConv", conv, "", ZEM_PARAM_FAILED, "can not load from .param file"},
      {"SeparableConv", "", Params("ReLU"), ZEM_PARAM_FAILED, "Do not support ReLU activation"},
      {"SeparableConv", "", with(Params("Clip"), "M_weight", "weight"), ZEM_PARAM_FAILED,
       "load ptconv param failed"},
      {"SeparableConv", "", with(Params("Clip"), "size\": 12", "size\": 90"), ZEM_MODEL_FILE_FAILED,
       "load ptconv bin failed"},
  };
  for (const auto& c : cases) {
    const LogLines log;
    EXPECT_EQ(c.code, TryLayer({c.type, c.text, {Noise(1, 2, 3, 3)}, {}, weights, c.json}))
        << c.type << " " << c.text << c.json;
    EXPECT_TRUE(log.Has(c.line)) << c.type << " " << c.line;
  }
}

TEST(CompositeLayers, AreTimedByTheirConvolution) {
  const std::string weights = Floats(std::vector<float>(100, 1));
  const Blob input = Noise(1, 2, 4, 4);
  for (const LayerCase& row :
       {LayerCase{"ConvolutionReLU", "3 3 1 1 1 1 54 0", {input}, {}, weights},
        LayerCase{"ConvActivation", "", {input}, {}, weights, Params("Clip")}}) {
    const LogLines log;
    // This switch outlives the test, so it must be set back to 0. The check in between is an
    // EXPECT, which does not leave the function before that happens.
    EnablePerfDump(2);
    EXPECT_EQ(ZEM_OK, TryLayer(row));
    EnablePerfDump(0);
    // Kernel 3, stride 1, group 1 and 3 outputs, which both rows have, one in text and one in
    // JSON.
    EXPECT_TRUE(log.Has("Convolution_k3s1g1o3")) << row.type;
  }
}

// An in-memory model may come without weights.
TEST(CompositeLayers, RefuseToRunUnloaded) {
  InitLayerMap();
  const LayerCreatorMap creators =
      ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(ZEMRUNNINGMODE_C);
  const Resource resource;
  for (const char* type : {"TorchBn", "TorchBnScalePRelu", "ConvTorchBnScale", "ConvActivation",
                           "SeparableConv", "Deconvolution"}) {
    const std::shared_ptr<ZEMLayer> layer = creators.at(type)();
    ZEMLayer::Tensors inputs = {TensorOf(resource, Noise(1, 1, 2, 2))};
    ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
    ZEMCalcResourceRequirement requirement;
    // Neither parameters nor weights were loaded. Syncing succeeds even so, which leaves it to
    // Forward and to the memory query to refuse, and Clear must still work after both.
    EXPECT_EQ(ZEM_OK, layer->SyncParamToDev()) << type;
    EXPECT_EQ(ZEM_FAILED, layer->Forward(resource.rt(), false, inputs, outputs)) << type;
    EXPECT_EQ(ZEM_FAILED,
              layer->GetCalcResourceRequirement(resource.rt(), inputs, outputs, false, requirement))
        << type;
    EXPECT_EQ(ZEM_OK, layer->Clear()) << type;
  }
}

}  // namespace
}  // namespace zem::test
