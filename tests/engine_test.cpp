/*
 * Runs small nets, mostly written as text, through the engine and compares the outputs with
 * hand-worked values, with a plain-loop calculation or with another run of the same net. A test
 * typically creates a Context, then an Engine for fixed input sizes, then sends requests with Run,
 * while LogLines collects what is logged for the checks on messages. Further tests cover the reuse
 * of nets within a context, refused arguments, layers that fail, requests from several threads and
 * performance dumps. Log functions, report functions and dump settings are shared by the process,
 * so tests that change them have to put them back.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <future>
#include <stdexcept>
#include <thread>

#include <gtest/gtest.h>
#include <json/reader.h>

#include "net/layer_table.h"
#include "tests/net_harness.h"
#include "tests/test_support.h"
#include "zem/core/zempublicfunc.h"
#include "zem/engine/zemhandlemonitor.h"
#include "zem/engine/zemmodelengineimpl.h"

namespace zem::test {
namespace {

// 1x3x8x8 -> 1x4x4x4, whose four channels sum to 1 everywhere.
Net Classifier() {
  // The 112 numbers are 4 x 3 x 3 x 3 = 108 kernel weights, the last parameter of the convolution,
  // followed by 4 biases. The padding of 1 keeps 8x8, and the pooling halves it to 4x4.
  const Blob weights = Noise(1, 1, 1, 112, 7);
  return {
      "Input in 0 1 data\n"
      "Convolution c1 1 1 data c1 4 3 1 1 1 1 108\n"
      "ReLU r1 1 1 c1 r1 0\n"
      "Pooling p1 1 1 r1 p1 0 2 2 0 0\n"
      "Softmax s1 1 1 p1 s1 0 0 0\n",
      {"data"},
      {"s1"},
      Word(0) + Floats(weights.values)};
}

// The same, calculated the long way.
Blob ClassifierResult(const Blob& data) {
  // Shape and seed must be those used in Classifier, or the two results have nothing to do with
  // each other.
  const std::vector<float> weights = Noise(1, 1, 1, 112, 7).values;
  // Gives one value after convolution and ReLU. Kernel weights lie in the order output, input,
  // row, column: output 1, input 2, row 0, column 1 is number ((1 * 3 + 2) * 3 + 0) * 3 + 1 = 46.
  // The biases start at 108.
  const auto conv = [&](int oc, int y, int x) {
    double sum = weights[108 + oc];
    for (int ic = 0; ic < 3; ++ic) {
      for (int ky = 0; ky < 3; ++ky) {
        for (int kx = 0; kx < 3; ++kx) {
          const int iy = y + ky - 1;
          const int ix = x + kx - 1;
          // Positions outside the picture count as zero, which is the padding. At the corner (0,
          // 0) only 4 of the 9 kernel cells contribute.
          if (iy < 0 || ix < 0 || iy >= 8 || ix >= 8) continue;
          sum += double(data.values[(ic * 8 + iy) * 8 + ix]) *
                 weights[((oc * 3 + ic) * 3 + ky) * 3 + kx];
        }
      }
    }
    return std::max(sum, 0.0);
  };
  Blob result{1, 4, 4, 4, std::vector<float>(64)};
  for (int y = 0; y < 4; ++y) {
    for (int x = 0; x < 4; ++x) {
      double powers[4];
      double total = 0;
      for (int oc = 0; oc < 4; ++oc) {
        // The largest of a 2x2 square is the pooling step, and its exponential starts the softmax.
        // Output (1, 3) looks at rows 2 and 3 and columns 6 and 7.
        powers[oc] =
            std::exp(std::max({conv(oc, 2 * y, 2 * x), conv(oc, 2 * y, 2 * x + 1),
                               conv(oc, 2 * y + 1, 2 * x), conv(oc, 2 * y + 1, 2 * x + 1)}));
        total += powers[oc];
      }
      // The division needs the total over all four channels, hence a second loop.
      for (int oc = 0; oc < 4; ++oc) result.values[(oc * 4 + y) * 4 + x] = powers[oc] / total;
    }
  }
  return result;
}

TEST(Engine, NetGivesTheSameBitsHoweverItsMemoryIsShared) {
  Net net = Classifier();
  const Blob data = Noise(1, 3, 8, 8);
  Blob first;
  for (const char* reuse : {"1", "0"}) {
    for (const char* pingpong : {"1", "0"}) {
      for (const bool inplace : {false, true}) {
        SCOPED_TRACE(std::string("reuse ") + reuse + ", planned " + pingpong + ", in place " +
                     std::to_string(inplace));
        // Both settings are made before the context and the engine exist, so they cover creation
        // as well as the requests.
        const KVConfig reuse_config("enable_mem_reuse", reuse);
        const KVConfig pingpong_config("enable_mem_pingpong", pingpong);
        net.inplace = inplace;
        const Context ctx;
        Engine engine(ctx, net, {data});
        // Repeated requests would show values that an earlier one left behind in shared memory.
        for (int call = 0; call < 5; ++call) {
          std::vector<Blob> outputs;
          ASSERT_EQ(ZEM_OK, engine.Run({data}, outputs));
          // The very first result is compared with the independent calculation. After that the
          // demand is stricter: the other calls and the other seven combinations must give exactly
          // equal values.
          if (first.values.empty()) {
            first = outputs[0];
            ExpectBlob(ClassifierResult(data), first);
          }
          EXPECT_EQ(first.values, outputs[0].values);
        }
      }
    }
  }
}

TEST(Engine, CountsOperations) {
  const Net net = Classifier();
  const Context ctx;
  const Engine engine(ctx, net, {Noise(1, 3, 8, 8)});
  double gflops = 0;
  // No request has been run: the sizes given at creation are enough for counting. The result is in
  // units of 1e9 operations.
  ASSERT_EQ(ZEM_OK, ZEMModelEngineDoCalcNetGflops(engine.handle(), nullptr, nullptr, &gflops));
  EXPECT_DOUBLE_EQ(13952 / 1e9, gflops);
}

TEST(Engine, CountsOperationsOfFiles) {
  const TempFolder folder;
  const Net net = Classifier();
  // A file starts with the numbers of layers and blobs, which the text of a Net leaves out. Here
  // both are 5.
  const std::string param = folder.Write("a.param", "5 5\n" + net.text);
  const std::string bin = folder.Write("a.bin", net.weights);
  const char* inputs[] = {"data"};
  // The null lies beyond a count of 1 and is not reached. With a count of 2 it becomes a missing
  // name, which is an invalid argument.
  const char* outputs[] = {"s1", nullptr};
  const ZEMBlobDimension_ dim{1, 3, 8, 8};
  double gflops = 0;
  ASSERT_EQ(ZEM_OK,
            ZEMCalcNetGflops(param.c_str(), bin.c_str(), inputs, &dim, 1, outputs, 1, &gflops));
  EXPECT_DOUBLE_EQ(13952 / 1e9, gflops);
  EXPECT_EQ(ZEM_INVALID_ARGUMENT,
            ZEMCalcNetGflops(param.c_str(), bin.c_str(), inputs, &dim, 1, outputs, 2, &gflops));
  EXPECT_NE(ZEM_OK, ZEMCalcNetGflops("missing.param", "", inputs, &dim, 1, outputs, 1, &gflops));
}

TEST(Engine, CountsOperationsWithoutWeights) {
  const TempFolder folder;
  // The leading 3 is the number of layers. The second number is 0 although the text names three
  // blobs, and counting works all the same.
  const std::string param = folder.Write(
      "a.param",
      "3 0\nInput i 0 1 in\nConvTorchBnScaleRelu c 1 1 in mid 2 1 1 0 0 1 6 2 0 2 1 0\n"
      "Deconvolution d 1 1 mid out 1 2 2 0 0 1 8\n");
  const char* inputs[] = {"in"};
  const char* outputs[] = {"out"};
  const ZEMBlobDimension_ dim{1, 3, 8, 8};
  double gflops = 0;
  ASSERT_EQ(ZEM_OK, ZEMCalcNetGflops(param.c_str(), "", inputs, &dim, 1, outputs, 1, &gflops));
  // The convolution has 3 x 2 = 6 weights at 8x8 positions. The deconvolution has 2 x 1 x 2 x 2 =
  // 8 weights for 16x16 outputs. With a multiplication and an addition each, that makes 2 * (384 +
  // 2048) = 4864 operations, a lower bound because the fused layer does more than its convolution.
  EXPECT_GE(gflops, 2 * (6 * 64 + 8 * 256) / 1e9);
}

TEST(Engine, ModelInMemoryEqualsItsFiles) {
  const Net net = Classifier();
  const Blob data = Noise(1, 3, 8, 8);
  std::vector<Blob> expected;
  ASSERT_EQ(ZEM_OK, RunNet(net, {data}, expected));

  ZEMModelDesc* desc = nullptr;
  ASSERT_EQ(ZEM_OK, ZEMGetModelDesc(&desc));
  // No output names are passed, so the layer's own name also names its output: "r1" reads "c1".
  // The Input layer has no input, so its count is 0.
  const auto add = [&](const char* type, const char* name, const char* input,
                       std::vector<const char*> params, const std::string& weights) {
    const int count = static_cast<int>(params.size());
    ASSERT_EQ(ZEM_OK, ZEMModelDescAddLayerWithBin(desc, type, count, params.data(),
                                                  static_cast<int>(weights.size()), weights.data(),
                                                  input ? 1 : 0, &input, 0, nullptr, name));
  };
  add("Input", "data", nullptr, {}, "");
  add("Convolution", "c1", "data", {"4", "3", "1", "1", "1", "1", "108"}, net.weights);
  add("ReLU", "r1", "c1", {"0"}, "");
  add("Pooling", "p1", "r1", {"0", "2", "2", "0", "0"}, "");
  add("Softmax", "s1", "p1", {"0", "0", "0"}, "");
  std::vector<Blob> outputs;
  Net described{"", {"data"}, {"s1"}};
  described.desc = desc;
  ASSERT_EQ(ZEM_OK, RunNet(described, {data}, outputs));
  // Equal values are demanded, not close ones, since both descriptions must lead to the same
  // calculation.
  EXPECT_EQ(expected[0].values, outputs[0].values);
}

TEST(Engine, NextEngineOfTheModelTakesOverItsNet) {
  const Blob data = Noise(1, 3, 8, 8);
  const Net plain = Classifier();
  Net quantised = {"Input in 0 1 x\nReLU cut 1 1 x y 0\n", {"x"}, {"y"}, "", ZEMRUNNINGMODE_C_INT8};
  quantised.table = R"({"quant_table":[{"layer_type":"Input","output_scale":[127]},
      {"layer_type":"ReLU","output_scale":[127]}]})";
  // Each change touches one property that decides whether a net may be taken over. The changed
  // table merely gains a space, which leaves its JSON content the same, so the text itself counts.
  const struct {
    const char* what;
    const Net& first;
    void (*change)(Net&);
    bool takes_over;
  } cases[] = {
      {"same", plain, [](Net&) {}, true},
      {"another training tool", plain, [](Net& net) { net.training_tool = 1; }, false},
      {"another in-place mode", plain, [](Net& net) { net.inplace = true; }, false},
      {"other outputs", plain, [](Net& net) { net.outputs = {"p1"}; }, false},
      {"not from the pool", plain, [](Net& net) { net.disable_net_cache = true; }, false},
      {"same table", quantised, [](Net&) {}, true},
      {"another table", quantised, [](Net& net) { net.table += " "; }, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const Context ctx;
    // The first engine is a temporary that is gone at the end of its statement. That order
    // matters: its net has to be free again before the second engine asks for one.
    Net net = c.first;
    { ASSERT_EQ(ZEM_OK, Engine(ctx, net, {data}).create_code()); }
    c.change(net);
    const LogLines log;
    Engine second(ctx, net, {data});
    // The log tells the two ways apart: "|rNet:" for a net taken over, "|lNet:" for one loaded
    // anew. Exactly one of them is expected.
    EXPECT_EQ(c.takes_over, log.Has("|rNet:"));
    EXPECT_EQ(!c.takes_over, log.Has("|lNet:"));
    std::vector<Blob> outputs;
    EXPECT_EQ(ZEM_OK, second.Run({data}, outputs));
  }
}

TEST(Engine, NextEngineDoesNotSeeWhatWasConfigured) {
  const Context ctx;
  const Net net = Classifier();
  const std::vector<Blob> sizes = {Noise(1, 3, 8, 8)};
  {
    // The inner block ends this engine before the next one is made. Without the configuration its
    // net would be taken over, as in the case "same" above; configured, it must not be.
    const Engine first(ctx, net, sizes);
    ASSERT_EQ(ZEM_OK, ZEMModelEngineConfig(first.handle(), "r1", "{}"));
  }
  const LogLines log;
  const Engine second(ctx, net, sizes);
  EXPECT_TRUE(log.Has("|lNet:"));
}

TEST(Engine, EnginesOfOneContextKeepApart) {
  const Context ctx;
  const Blob small = Noise(1, 3, 8, 8);
  const Blob large = Noise(2, 3, 40, 24, 5);
  const Net net = Classifier();
  std::vector<Blob> alone_small, alone_large;
  // The reference results come from runs in which no second engine shares the context.
  ASSERT_EQ(ZEM_OK, RunNet(net, {small}, alone_small));
  ASSERT_EQ(ZEM_OK, RunNet(net, {large}, alone_large));

  Engine first(ctx, net, {small});
  std::vector<Blob> outputs;
  ASSERT_EQ(ZEM_OK, first.Run({small}, outputs));
  Engine second(ctx, net, {large});  // needs more memory than the first left
  // The requests alternate, so each engine works right after the other one has used the context's
  // memory.
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(ZEM_OK, second.Run({large}, outputs));
    EXPECT_EQ(alone_large[0].values, outputs[0].values);
    ASSERT_EQ(ZEM_OK, first.Run({small}, outputs));
    EXPECT_EQ(alone_small[0].values, outputs[0].values);
  }
}

// Outputs upstream of each other, one asked for twice, and an input that nobody reads.
TEST(Engine, EveryOutputBufferIsFilled) {
  // The scale is -2, so {1, -2, 3} becomes {-2, 4, -6} in s1 and {0, 4, 0} in r1. As s1 is asked
  // for too, its values must survive the ReLU that reads them. The input "spare" is handed
  // straight to the output.
  const Net net{
      "Input in 0 1 data\n"
      "Input unread 0 1 spare\n"
      "Scale s1 1 1 data s1 1 0\n"
      "ReLU r1 1 1 s1 r1 0\n",
      {"data", "spare"},
      {"r1", "s1", "r1", "spare"},
      Floats({-2})};
  const Blob data{1, 1, 1, 3, {1, -2, 3}};
  const Blob spare{1, 1, 1, 1, {9}};
  std::vector<Blob> outputs;
  ASSERT_EQ(ZEM_OK, RunNet(net, {data, spare}, outputs));
  ASSERT_EQ(4u, outputs.size());
  EXPECT_EQ((std::vector<float>{0, 4, 0}), outputs[0].values);
  EXPECT_EQ((std::vector<float>{-2, 4, -6}), outputs[1].values);
  EXPECT_EQ(outputs[0].values, outputs[2].values);
  EXPECT_EQ(spare.values, outputs[3].values);
}

TEST(Engine, ThreadsShareTheBytesOfAPicture) {
  Net net = {.text = "Input i 0 1 x\nReLU r 1 1 x y 0\n",
             .inputs = {"x"},
             .outputs = {"y"},
             .input_type = ZEM_UINT8_IMAGE,
             .output_type = ZEM_UINT8_IMAGE};
  Blob picture = {2, 3, 71, 641, {}};
  // The values fit into a byte and are not negative, so ReLU must return them unchanged. A row
  // starts 641 % 251 = 139 further on than the one above it, so rows mixed up between threads
  // would show.
  for (int i = 0; i < 2 * 3 * 71 * 641; ++i) picture.values.push_back(i % 251);
  // A picture without channels has nothing to share out, and the request must still succeed.
  const Blob no_colours = {1, 0, 4, 4, {}};
  const Context ctx(4);
  for (const ZEMRunningMode_ mode : {ZEMRUNNINGMODE_AVX, ZEMRUNNINGMODE_AVX_NC4HW4}) {
    net.mode = mode;
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, Engine(ctx, net, {picture}).Run({picture}, outputs));
    EXPECT_EQ(picture.values, outputs[0].values) << mode;
    EXPECT_EQ(ZEM_OK, Engine(ctx, net, {no_colours}).Run({no_colours}, outputs));
  }
}

TEST(Engine, AnInputThatTheHostForgetsIsNamed) {
  // Input b is in the text but missing from the list of inputs, so nothing provides y.
  const Net net = {"Input a 0 1 x\nInput b 0 1 y\nConcat c 2 1 x y z 0\n", {"x"}, {"z"}};
  const LogLines log;
  std::vector<Blob> outputs;
  EXPECT_EQ(ZEM_FAILED, RunNet(net, {{1, 1, 1, 1, {7}}}, outputs));
  // The first line of level 3 or higher must be the one that names the layer; later errors may
  // merely follow from it.
  const auto error = std::ranges::find_if(log.Lines(), [](auto& line) { return line.level >= 3; });
  ASSERT_NE(log.Lines().end(), error);
  EXPECT_NE(error->text.npos, error->text.find("have no blob of the input layer:b")) << error->text;
}

TEST(Engine, ADataTypeThatTheHostForgetsIsNamed) {
  const std::string text = "Input a 0 1 x\nReLU b 1 1 x y 0\n";
  // The copy is made before either type is cleared, so each net lacks just one of them.
  Net no_input = {text, {"x"}, {"y"}}, no_output = no_input;
  no_input.input_type = {};
  no_output.output_type = {};
  const LogLines log;
  std::vector<Blob> outputs;
  EXPECT_EQ(ZEM_NOT_SUPPORTED, RunNet(no_input, {{1, 1, 1, 1, {7}}}, outputs));
  EXPECT_TRUE(log.Has("input_data_type:0 doesn't suit"));
  EXPECT_EQ(ZEM_NOT_SUPPORTED, RunNet(no_output, {{1, 1, 1, 1, {7}}}, outputs));
  EXPECT_TRUE(log.Has("output_data_type:0 doesn't suit"));
}

TEST(Engine, AnEngineThatCannotGiveAnythingIsAnnounced) {
  const std::string text = "Input a 0 1 x\nReLU b 1 1 x y 0\n";
  const LogLines log;
  std::vector<Blob> outputs;
  EXPECT_EQ(ZEM_OK, RunNet({text, {"x"}, {"y"}}, {{1, 1, 1, 1, {7}}}, outputs));
  // This check has to come before the odd cases, because the log keeps growing and would contain
  // their lines afterwards.
  EXPECT_FALSE(log.Has("give nothing") || log.Has("is empty"));
  // No outputs at all is a warning and no failure, and so is the empty input below.
  EXPECT_EQ(ZEM_OK, RunNet({text, {"x"}, {}}, {{1, 1, 1, 1, {7}}}, outputs));
  EXPECT_TRUE(log.Has("output_count:0, requests give nothing"));
  EXPECT_EQ(ZEM_OK, RunNet({text, {"x"}, {"y"}}, {{0, 1, 1, 1, {7}}}, outputs));
  EXPECT_TRUE(log.Has("the input x is empty: its n is 0"));
}

// Each buffer is as large as its own size says.
TEST(Engine, OfAnInputNamedTwiceTheLastCounts) {
  const Net net = {"Input i 0 1 in\nReLU r 1 1 in out 0\n", {"in", "in"}, {"out"}};
  const Blob few = {1, 1, 1, 1, {7}}, many = {1, 1, 1, 3, {1, 2, 3}};
  std::vector<Blob> outputs;
  ASSERT_EQ(ZEM_OK, RunNet(net, {few, many}, outputs));
  EXPECT_EQ(many.values, outputs.at(0).values);
}

TEST(Engine, RefusesAnOutputOfTwoSizes) {
  // In the first net both layers write f: ReLU in the size of x, Concat from x taken twice. In the
  // second, b is a enlarged by 2 and Sigmoid writes its result back to a.
  const Net nets[] = {
      {"Input in 0 1 x\nReLU a 1 1 x f 0\nConcat b 2 2 x x e f\n", {"x"}, {"f", "e", "f"}},
      // Nobody fills "a" before its reader runs: it would grow with every request.
      {"Input in 0 1 x\nInput a 1 1 x a\nNearestUnsampling b 1 1 a b 2\nSigmoid c 1 2 b y a\n",
       {"x"},
       {"y"}},
  };
  for (const Net& net : nets) {
    std::vector<Blob> outputs;
    EXPECT_EQ(ZEM_FAILED, RunNet(net, {Noise(1, 2, 3, 4)}, outputs)) << net.text;
  }
}

TEST(Engine, WrongArguments) {
  const Context ctx;
  const Engine engine(ctx, Classifier(), {Noise(1, 3, 8, 8)});
  // The -7 marks fields that nobody wrote. Asking for "data", which is no output of the net,
  // succeeds but leaves them alone.
  ZEMBlobDimension_ dim{-7, -7, -7, -7};
  EXPECT_EQ(ZEM_OK, ZEMModelEngineGetBlobDimension(engine.handle(), "data", &dim));
  EXPECT_EQ(-7, dim.n);
  EXPECT_EQ(ZEM_OK, ZEMModelEngineGetBlobDimension(engine.handle(), "s1", &dim));
  EXPECT_EQ(4, dim.w);
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineGetBlobDimension(engine.handle(), nullptr, &dim));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineConfig(engine.handle(), "nobody", "{}"));
  // The array itself is there; the buffer pointer inside it is null.
  void* missing[] = {nullptr};
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineDoProcess(engine.handle(), missing, missing));
}

// Fails, or throws, on the requests whose first value is negative.
class MoodyLayer : public ZEMLayer {
 public:
  ZEMErrorCode_ LoadParam(std::list<std::string>& tokens, bool inlined) override {
    const ZEMErrorCode_ code = ZEMLayer::LoadParam(tokens, inlined);
    // Tokens that remain after the base class has read its part cause the exception. "data out"
    // leaves none, while the "1" in "data out 1" does.
    if (!tokens.empty()) throw std::runtime_error("a bad day");
    return code;
  }
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override {
    std::shared_ptr<ZEMBuff> in;
    std::shared_ptr<ZEMBuff> out;
    const ZEMErrorCode_ code =
        GenerateOutputBlobDataForSameShape(rt, shape_only, ZEM_FP32, inputs, outputs, in, out);
    // A pass for the shape alone ends here, before any data is touched, so a mood shows only in a
    // real request.
    if (code != ZEM_OK || shape_only) return code;
    const float value = *static_cast<float*>(in->data());
    // The two ways of failing: -1 returns an error code, any other negative value throws. The rest
    // is copied to the output.
    if (value == -1) return ZEM_NO_KERNEL;
    if (value < 0) throw std::runtime_error("a bad day");
    *static_cast<float*>(out->data()) = value;
    return ZEM_OK;
  }
};

// Initialising this variable registers the layer before main runs, so the nets below can name it.
const ZEMErrorCode_ g_moody = ZEMLayerRegistry::ShareRegistry()->RegisterLayer(
    ZEMRUNNINGMODE_C, "TestMoody", MakeLayer<MoodyLayer>);

TEST(Engine, NextRequestWorksAfterAFailedOne) {
  const Context ctx;
  const auto blob = [](float value) { return Blob{1, 1, 1, 1, {value}}; };
  Engine engine(ctx, {"Input in 0 1 data\nTestMoody m 1 1 data out", {"data"}, {"out"}}, {blob(0)});
  std::vector<Blob> outputs;
  for (int i = 0; i < 3; ++i) {
    // A returned code reaches the caller unchanged, while an exception turns into ZEM_FAILED. The
    // good request after both shows that neither leaves the engine stuck.
    EXPECT_EQ(ZEM_NO_KERNEL, engine.Run({blob(-1)}, outputs));
    EXPECT_EQ(ZEM_FAILED, engine.Run({blob(-2)}, outputs));
    ASSERT_EQ(ZEM_OK, engine.Run({blob(5)}, outputs));
    EXPECT_EQ(5, outputs[0].values[0]);
  }
}

TEST(Engine, ExceptionAtLoadLeavesNoEngine) {
  const Context ctx;
  const LogLines log;
  const Engine engine(ctx, {"Input in 0 1 data\nTestMoody m 1 1 data out 1", {"data"}, {"out"}},
                      {{1, 1, 1, 1, {0}}});
  EXPECT_EQ(ZEM_FAILED, engine.create_code());
  // Unlike a refused parameter, an exception leaves no handle behind. The log line about the
  // handle shows that one had been registered and was withdrawn again.
  EXPECT_EQ(nullptr, engine.handle());
  EXPECT_TRUE(log.Has("exception:a bad day"));
  EXPECT_TRUE(log.Has("unregist handle, type:1"));
}

TEST(Engine, RequestsDoNotWaitWhileOthersLog) {
  const Net net = {"Input i 0 1 x\nReLU r 1 1 x y 0\n", {"x"}, {"y"}};
  const Blob one = {1, 1, 1, 1, {1}};
  const Context ctx, other;
  Engine engine(ctx, net, {one});
  std::vector<Blob> outputs;
  ASSERT_EQ(ZEM_OK, engine.Run({one}, outputs));  // the first one logs
  // The log function is a plain function pointer, so its lambda cannot capture and reaches these
  // through static storage. They are set anew below because statics outlive a repeated test.
  static int in_time;
  static void* handle;
  in_time = 0;
  handle = engine.handle();
  const LogLines restores_the_log;
  ZEMSetLogFuncSimple([](int, const char* line) {
    // "unregist handle" contains this text as well, so the function acts on both lines.
    if (!std::strstr(line, "regist handle")) return;
    // A future from std::async waits in its destructor. A local one would hold up the log function
    // until the request had ended, however long that took; the static one lets the wait below give
    // up.
    static std::future<void> request;
    request = std::async(std::launch::async, [] {
      float value = 1;
      void* data = &value;
      ZEMModelEngineDoProcess(handle, &data, &data);
    });
    // If logging held a lock that a request needs, the request could not finish while this
    // function waits, and the ten seconds would run out.
    in_time += request.wait_for(std::chrono::seconds(10)) == std::future_status::ready;
  });
  { const Engine second(other, net, {one}); }
  EXPECT_EQ(2, in_time);  // when it comes and when it goes
}

TEST(Engine, AHandleWhoseLogLineThrowsIsNotLive) {
  int object;
  const LogLines restores_the_log;
  ZEMSetLogFuncSimple([](int, const char*) { throw std::runtime_error("the disk is full"); });
  // Register logs, and the exception passes through it. The handle must not stay in the list, as
  // the caller never learns that it was registered.
  EXPECT_ANY_THROW(ZEMHandleMonitor::Register(ZEM_HANDLE_ENGINE, &object));
  EXPECT_FALSE(ZEMHandleMonitor::IsValid(ZEM_HANDLE_ENGINE, &object));
}

// 16 TiB for one blob: no machine has them, and the engine must live with it.
TEST(Engine, MemoryThatCannotBeHad) {
  static int events;
  events = 0;
  ZEMSetKeyValueReport([](const char* event, int count, const char**, const char**) {
    // Comparisons add 1 or 0, so this counts the events of that name that carry no pairs.
    events += std::string(event) == "zem_resize_tensormem_failed" && count == 0;
  });
  const Context ctx;
  // 2^21 x 2^21 values of 4 bytes make 2^44 bytes.
  const Blob sizes{1, 1, 1 << 21, 1 << 21, {}};
  const Engine engine(ctx, {"Input in 0 1 data\nReLU r 1 1 data out 0", {"data"}, {"out"}},
                      {sizes});
  // Reporting ends before the request below, so the single event expected belongs to creation,
  // which succeeds nevertheless.
  ZEMSetKeyValueReport(nullptr);
  EXPECT_EQ(ZEM_OK, engine.create_code());
  EXPECT_EQ(1, events);
  float value = 0;
  void* buffers[] = {&value};
  // The buffer holds one float where the size promises 2^42, so the request has to be refused
  // before it reads or writes there.
  EXPECT_NE(ZEM_OK, ZEMModelEngineDoProcess(engine.handle(), buffers, buffers));
}

// Each thread has a context of its own.
TEST(EngineThread, ContextsWorkSideBySide) {
  const Net net = Classifier();
  const Blob data = Noise(1, 3, 8, 8);
  std::vector<Blob> expected;
  ASSERT_EQ(ZEM_OK, RunNet(net, {data}, expected));
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 10; ++round) {
        std::vector<Blob> outputs;
        // A failed ASSERT leaves just the lambda, which ends this thread's rounds and not the
        // test.
        ASSERT_EQ(ZEM_OK, RunNet(net, {data}, outputs));
        EXPECT_EQ(expected[0].values, outputs[0].values);
      }
    });
  }
  // The threads refer to locals of this test, so they must be finished before it returns.
  for (std::thread& thread : threads) thread.join();
}

TEST(Engine, ALongPerfDumpReachesTheLogWhole) {
  const Context ctx;
  Engine engine(ctx, Classifier(), {Noise(1, 3, 8, 8)});
  std::vector<Blob> outputs;
  const LogLines log;
  // One request is then recorded 40 times, which makes the dump long enough for this test.
  SetPerfCount(40);
  EnablePerfDump(2);
  EXPECT_EQ(ZEM_OK, engine.Run({Noise(1, 3, 8, 8)}, outputs));
  EnablePerfDump(0);
  SetPerfCount(1);

  std::string document;
  bool in_dump = false;
  for (const LogLines::Line& line : log.Lines()) {
    // Lines of the dump carry a prefix that ends in "||"; what follows is the JSON. The flag is
    // set after this line, so the heading itself stays out of the document.
    if (in_dump) document += line.text.substr(line.text.find("||") + 2) + "\n";
    in_dump |= line.text.find("~ perfdump ~") != std::string::npos;
  }
  // Proves that the dump really was long; parsing a short one would say little about cutting.
  EXPECT_GT(document.size(), 20000u);
  Json::Value root;
  ASSERT_TRUE(Json::Reader().parse(document, root));
  EXPECT_EQ(40u, root["origin_record"].size());
}

TEST(Engine, PerfDumpIsAFileOfItsFolder) {
  const TempFolder folder;
  const Context ctx(3);
  Engine engine(ctx, Classifier(), {Noise(1, 3, 8, 8)});
  std::vector<Blob> outputs;
  SetPerfDumpDir(folder.path());
  SetPerfCount(3);
  // Level 1 writes the simple form and level 2 the detailed one, each to a file of its own.
  for (const int level : {1, 2}) {
    EnablePerfDump(level);
    EXPECT_EQ(ZEM_OK, engine.Run({Noise(1, 3, 8, 8)}, outputs));
  }
  EnablePerfDump(0);
  SetPerfCount(1);
  // An empty folder name sends later dumps to the log again.
  SetPerfDumpDir("");

  int simple = 0;
  int detailed = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.path())) {
    if (entry.is_directory()) continue;
    EXPECT_EQ(folder.path() + "/c", entry.path().parent_path().string());
    const std::string name = entry.path().filename().string();
    EXPECT_NE(std::string::npos, name.find("@3@")) << name;
    std::ifstream file(entry.path());
    Json::Value root;
    ASSERT_TRUE(Json::Reader().parse(file, root));
    EXPECT_EQ(3u, root["origin_record"].size());
    const Json::Value& average = root["avg_record"];
    if (name.ends_with("@simple.json")) {
      ++simple;
      // The simple form leaves out the costs by layer, which the detailed form must contain.
      EXPECT_TRUE(average["cost_by_layer"].isNull());
    } else if (name.ends_with("@detail.json")) {
      ++detailed;
      EXPECT_TRUE(average["cost_by_layer"].isMember("p1"));
      EXPECT_TRUE(average["cost_by_type"].isMember("SyncToCustomBuff"));
      // The key is built from the layer's parameters: for c1 a 3x3 kernel and 4 outputs.
      EXPECT_TRUE(average["cost_by_datacase"].isMember("Convolution_k3s1g1o4"));
    }
  }
  EXPECT_EQ(1, simple);
  EXPECT_EQ(1, detailed);
}

}  // namespace
}  // namespace zem::test
