/*
 * Runs small nets in the int8, int8-weight and uint8 modes and checks what comes out. The first
 * tests hand picture and sequence nets to shared checks, over a grid of modes, layer sizes and
 * quantization methods. The later ones describe a net as text or as layer objects, attach a table
 * of scales, run it and compare the blobs with values worked out by hand. Those inputs and scales
 * are chosen so that the results are exact.
 */
#include <gtest/gtest.h>

#include "tests/quant_nets.h"
#include "tests/test_support.h"
#include "zem/net/zemmodeldesc.h"

namespace zem::test {
namespace {

constexpr ZEMRunningMode_ kInt8 = ZEMRUNNINGMODE_C_INT8;
constexpr ZEMRunningMode_ kWeights = ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32;
constexpr ZEMRunningMode_ kUint8 = ZEMRUNNINGMODE_QAT_C_UINT8;

TEST(QuantNets, GiveThePicturesOfTheirOriginals) {
  for (const ZEMRunningMode_ mode : {kInt8, kWeights, kUint8}) {
    CheckPictureNets(mode);
    // The first check runs before this object exists and the second while it lives. It is
    // destroyed at the end of each pass, so the next mode again starts without it.
    const RuledOut plain_roads({ZEMRUNNINGMODE_AVX});
    CheckPictureNets(mode);
  }
}

TEST(QuantNets, DoSoWithAvx2) {
  if (!UseAvx2()) GTEST_SKIP();
  for (const ZEMRunningMode_ mode :
       {ZEMRUNNINGMODE_AVX2_INT8, ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32,
        ZEMRUNNINGMODE_QAT_AVX2_UINT8}) {
    CheckPictureNets(mode);
  }
  for (const char* method : {"per_channel", "per_tensor", ""}) {
    for (const bool dynamic : {false, true}) {
      // The first element names the pair type, because the bare braces after it cannot be deduced
      // on their own.
      for (const auto& [units, directions] : {std::pair{5, 2}, {12, 1}, {20, 2}}) {
        // The last flag is set for 12 units only, which is also the one size run in a single
        // direction.
        CheckSequenceNet({ZEMRUNNINGMODE_AVX2_INT8, "LSTM", units, directions, method, dynamic,
                          true, units == 12},
                         0.08);
      }
    }
  }
  for (const int units : {5, 36}) {
    CheckSequenceNet({ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32, "LSTM", units, 2}, 0.015);
    CheckSequenceNet(
        {.mode = ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32, .units = units, .linear = true}, 0.025);
  }
}

TEST(QuantNets, MergingChangesNoCode) {
  const auto check = [](std::initializer_list<ZEMRunningMode_> modes) {
    for (const ZEMRunningMode_ mode : modes) CheckThatMergingChangesNoCode(mode);
  };
  if (UseAvx2()) {
    WithEachVectorType([&](const char* name) {
      SCOPED_TRACE(name);
      check({kInt8, ZEMRUNNINGMODE_AVX2_INT8, ZEMRUNNINGMODE_QAT_AVX2_UINT8});
    });
  }
  // Declared after the AVX2 block because it lives until the test ends. The check below it also
  // runs on machines without AVX2, so it lists no AVX2 mode.
  const RuledOut plain_roads({ZEMRUNNINGMODE_AVX});
  check({kInt8, kUint8});
}

TEST(QuantNets, Int8LstmFollowsItsOriginal) {
  for (const char* method : {"per_channel", "per_tensor", ""}) {
    for (const bool dynamic : {false, true}) {
      for (const int directions : {1, 2}) {
        SequenceNet net = {kInt8, "LSTM", 13, directions, method, dynamic};
        CheckSequenceNet(net, 0.04);
        net.use_int8bin = true;
        CheckSequenceNet(net, 0.04);
        // The same net is changed step by step, so the flag set for the previous check has to be
        // assigned again: the linear variant keeps it for one direction and drops it for two.
        net.use_int8bin = directions == 1;
        net.linear = true;
        CheckSequenceNet(net, 0.05);
      }
    }
  }
}

TEST(QuantNets, RecurrentLayersWithInt8WeightsFollowTheirOriginals) {
  for (const int units : {5, 36}) {
    CheckSequenceNet({kWeights, "GRU", units}, 0.015);
    // GRU runs both before and after this point; the two LSTM nets run only after it.
    const RuledOut plain_roads({ZEMRUNNINGMODE_AVX});
    CheckSequenceNet({kWeights, "GRU", units}, 0.015);
    CheckSequenceNet({kWeights, "LSTM", units, 2}, 0.015);
    CheckSequenceNet({.mode = kWeights, .units = units, .linear = true}, 0.025);
  }
}

TEST(QuantNets, LayersDescribedInMemoryFindTheirScales) {
  const auto layer = std::make_shared<ZEMModelLayerDesc>();
  layer->Initialize("Linear", "y", {"2", "1"}, {"x"}, {});
  // Two weights, then the bias: 3 * 0.5 + 4 * -1 + 0.25 = -2.25. Multiplied by the scales in the
  // table, the numbers are whole (inputs 24 and 32, weights 32 and -64, output -9), so rounding
  // cannot blur the result.
  const std::string weights = Floats({0.5, -1, 0.25});
  layer->weights.assign(weights.begin(), weights.end());
  Net net = {"Input in 0 1 x\n", {"x"}, {layer->output_blob}, "", kInt8};
  net.desc = new ZEMModelDesc{{layer}, {}};
  net.table = Table({TableEntry("Input", "in", {.outputs = {8}}),
                     TableEntry("Linear", "y", {.outputs = {4}, .weights = {64}})});
  std::vector<Blob> outputs;
  ASSERT_EQ(ZEM_OK, RunNet(net, {{1, 1, 1, 2, {3, 4}}}, outputs));
  ExpectBlob({1, 1, 1, 1, {-2.25}}, outputs[0]);
}

TEST(QuantNets, Uint8OutputsMayBeReadOnOrListedTwiceAndInputsUnused) {
  const Scales same = {{0.5}, {0.5}, {}, {10}, {10}};
  const Scales input = {.outputs = {0.5}, .output_zeros = {10}};
  // Blob a is read by the second pooling and also listed twice as an output, while no layer reads
  // the second input.
  Net net = {
      "Input in 0 1 x\nInput idle 0 1 unused\nPooling a 1 1 x a 0 1 1 0 0\nPooling b 1 1 a b 0 2 2 "
      "0 0\n",
      {"x", "unused"},
      {"a", "b", "a"},
      "",
      kUint8};
  net.table = Table({TableEntry("Input", "in", input), TableEntry("Input", "idle", input),
                     TableEntry("Pooling", "a", same), TableEntry("Pooling", "b", same)});
  net.use_int8bin = true;
  net.input_type = ZEM_NHWC_UINT8;
  net.output_type = ZEM_FP32_NHWC;
  // A code stands for (code - 10) * 0.5, so 0 becomes -5 and 30 becomes 10. The first pooling has
  // a 1x1 window and changes nothing; the second keeps the largest of each four, 30 and 16, which
  // read as 10 and 3.
  const Blob codes = {2, 1, 2, 2, {0, 10, 30, 11, 12, 14, 16, 8}};
  std::vector<Blob> outputs;
  ASSERT_EQ(ZEM_OK, RunNet(net, {codes, codes}, outputs));
  ExpectBlob({2, 1, 2, 2, {-5, 0, 10, 0.5, 1, 2, 3, -1}}, outputs[0]);
  ExpectBlob({2, 1, 1, 1, {10, 3}}, outputs[1]);
  ExpectBlob(outputs[0], outputs[2]);
  // A zero in either of the first two dimensions leaves no data, and the run must still succeed.
  for (const Blob& empty : {Blob{1, 0, 500, 500, {}}, Blob{0, 1, 2, 2, {}}})
    EXPECT_EQ(ZEM_OK, RunNet(net, {empty, codes}, outputs));
}

// Blobs with the names that conversion nodes give theirs.
TEST(QuantNets, NodesLeaveDescribedBlobsTheirNames) {
  const struct {
    ZEMRunningMode_ mode;
    std::string rectified;
    std::string doubled;
    ZEMDataType_ host_type = ZEM_FP32;
  } cases[] = {
      {kInt8, "x_quant", "b"},
      {kInt8, "y_fordequant", "b"},
      {kInt8, "a", "a_dequant"},
      {kUint8, "x_to_quant", "b"},
      {kUint8, "x_qat_0", "b", ZEM_FP32_NHWC},
      {kUint8, "y_to_dequant_0", "b", ZEM_FP32_NHWC},
  };
  const Scales one = {{1}, {1}, {}, {10}, {10}};
  // Eltwise has two inputs, hence two input scales and two zeros.
  const Scales two = {{1, 1}, {1}, {}, {10, 10}, {10}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.rectified + " " + c.doubled);
    Net net = {"", {"x"}, {"y"}, "", c.mode};
    // Each case puts its two names into the same net, which computes 2 * max(x, 0) + x: -5 stays
    // -5 and 1 becomes 3. A name clash that mixed up two blobs would show in these numbers.
    net.text = "Input in 0 1 x\nReLU first 1 1 x " + c.rectified + " 0\n" + "Power second 1 1 " +
               c.rectified + " " + c.doubled + " 1 2 0\n" + "Eltwise third 2 1 " + c.doubled +
               " x y 1 0\n";
    net.table = Table({TableEntry("Input", "in", {.outputs = {1}, .output_zeros = {10}}),
                       TableEntry("ReLU", "first", one), TableEntry("Power", "second", one),
                       TableEntry("Eltwise", "third", two)});
    net.input_type = net.output_type = c.host_type;
    net.use_int8bin = true;
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, RunNet(net, {{1, 1, 1, 2, {-5, 1}}}, outputs));
    ExpectBlob({1, 1, 1, 2, {-5, 3}}, outputs[0]);
  }
}

TEST(QuantNets, NodesMakeNothingThatTheDescriptionForgot) {
  const Scales one = {.outputs = {1}};
  // Layer b reads x_quant, which no layer outputs. The run has to fail instead of taking a blob
  // that a conversion node made under that name.
  Net net = {
      "Input in 0 1 x\nReLU a 1 1 x y 0\nEltwise b 2 1 y x_quant z 1 0\n", {"x"}, {"z"}, "", kInt8};
  net.table = Table({TableEntry("Input", "in", one), TableEntry("ReLU", "a", one),
                     TableEntry("Eltwise", "b", one)});
  std::vector<Blob> outputs;
  EXPECT_EQ(ZEM_TRACE_FAILED, RunNet(net, {{1, 1, 1, 1, {1}}}, outputs));
}

}  // namespace
}  // namespace zem::test
