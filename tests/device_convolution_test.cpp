// The device's convolutions and the layers around them, against mode 0.

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "d3d/zd3d/Conv2DD3D.h"
#include "d3d/zemlayer_d3d.h"
#include "platform/half.h"
#include "tests/device_support.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

// The modes differ in the width of their numbers and in their textures. The two Tex modes are 39
// and 40, and they take other kernels than the first two.
constexpr ZEMRunningMode_ kFloats = ZEMRUNNINGMODE_D3D_FP32;
constexpr ZEMRunningMode_ kHalves = ZEMRUNNINGMODE_D3D_FP16;
constexpr ZEMRunningMode_ kTexFloats = ZEMRUNNINGMODE_D3D_TEX3D_FP32;
constexpr ZEMRunningMode_ kTexHalves = ZEMRUNNINGMODE_D3D_TEX3D_FP16;

// Noise that halves hold, so that only results are rounded.
Blob Coarse(int c, int h, int w, uint32_t seed = 1) {
  Blob blob = Noise(1, c, h, w, seed);
  // A half has 11 significant bits, so multiples of 1/128 are exact up to 16. For example 0.3
  // becomes 38 / 128 = 0.296875.
  for (float& value : blob.values) value = std::round(value * 128) / 128;
  return blob;
}
// Its seed differs from that of Coarse, so weights don't repeat the input. A count of 0 is asked
// for too, by Activated for layers without slopes.
std::string Weights(int count, uint32_t seed = 2) {
  return Floats(Coarse(1, 1, count, seed).values);
}

// Gives the keys without braces, so that callers can join several lists. The prefix goes inside
// the quotes: {"kernel", 5} with "M_" becomes "M_kernel": 5. Values are whole numbers; a fraction
// such as a slope has to be added as text.
std::string Keys(std::initializer_list<std::pair<const char*, int>> keys, const char* prefix = "") {
  std::string text;
  for (const auto& [key, value] : keys)
    text += (text.empty() ? "\"" : ", \"") + (prefix + (key + ("\": " + std::to_string(value))));
  return text;
}

// The tests fill this by position, so the order of the fields matters: {6, 6, 3, 3, 1, 1, 1, 1, 2}
// has 6 inputs and outputs, a 3 x 3 kernel, stride 1, padding 1 and 2 groups. Moving a field would
// change the cases without an error from the compiler.
struct Conv {
  int inputs, outputs;
  int kernel_h = 3, kernel_w = 3, stride_h = 1, stride_w = 1, pad_y = 1, pad_x = 1;
  int group = 1, dilate_y = 1, dilate_x = 1;
  bool bias = true;
  // Numbers beyond what the shape needs. They are counted in weight_data_size, which then no
  // longer fits the shape.
  int spare_weights = 0;

  // For 8 inputs, 8 outputs, 2 groups and a 3 x 3 kernel this is 8 x 4 x 9 = 288.
  int weights() const { return outputs * (inputs / group) * kernel_h * kernel_w + spare_weights; }
  // `more` stands behind the convolution's keys, `behind` behind its weights.
  LayerCase Row(int h, int w, const char* type = "Convolution", const std::string& more = "",
                const std::string& behind = "") const {
    const std::string keys = Keys({{"output_channel", outputs},
                                   {"kernel_h", kernel_h},
                                   {"kernel_w", kernel_w},
                                   {"stride_h", stride_h},
                                   {"stride_w", stride_w},
                                   {"pad_y", pad_y},
                                   {"pad_x", pad_x},
                                   {"group", group},
                                   {"dilate_y", dilate_y},
                                   {"dilate_x", dilate_x},
                                   {"has_bias", bias},
                                   {"weight_data_size", weights()}});
    // The weights of the other types begin with one word before the numbers, and here one more
    // random number fills it. So {3, 6} with its defaults has 1 + 162 + 6 = 169 numbers, and 168
    // as ConvolutionDilated.
    const bool has_word = type != std::string("ConvolutionDilated");
    return {type,
            "",
            {Coarse(inputs, h, w)},
            {},
            Weights(has_word + weights() + bias * outputs) + behind,
            "{" + keys + (more.empty() ? "" : ", " + more) + "}"};
  }
};

// Runs the row once in a context and an engine of its own. A failed run is reported by the EXPECT,
// and an empty blob comes back if there is no output, so the caller's comparison still has
// something to look at.
Blob Output(const LayerCase& row, ZEMRunningMode_ mode, int threads = 1) {
  const Context ctx = Context::For(mode, threads);
  Engine engine(ctx, NetOf(row, mode), row.inputs);
  std::vector<Blob> outputs;
  EXPECT_EQ(ZEM_OK, engine.Run(row.inputs, outputs));
  return outputs.empty() ? Blob{} : outputs[0];
}

// What the processor has computed has more digits.
bool AreHalves(const Blob& blob) {
  // A number that survives the way to a half and back was a half already. A NaN equals nothing, so
  // it makes this false, while an empty blob gives true.
  return std::ranges::all_of(blob.values,
                             [](float x) { return HalfToFloat(zd3d::FloatToHalf(x)) == x; });
}

// Just above 1 the halves are 2^-10 apart, about 1e-3, so the modes of halves need the wider
// bound.
double ToleranceOf(ZEMRunningMode_ mode) {
  return DeviceDataType(mode) == ZEM_D3D_FP16 ? 1e-3 : 1e-5;
}

// Which modes of halves leave the layer to its twin.
enum Road { kOnDevice, kTwinIn13, kTwinInBoth };

// Compares each device mode, on three threads, with mode 0: first with nothing ruled out, then
// without AVX. In modes of halves the digits of the result also tell who computed it: kOnDevice
// expects halves in both, kTwinIn13 in mode 40 alone, kTwinInBoth in neither. The factor widened
// loosens the tolerance for layers that round more than once.
void ExpectAsPlain(const LayerCase& row, Road road = kOnDevice, double widened = 1) {
  const Blob expected = Output(row, ZEMRUNNINGMODE_C);
  for (const ZEMRunningMode_ mode : kDeviceModes) {
    SCOPED_TRACE(row.type + " " + row.json + ", mode " + std::to_string(mode) + ", width " +
                 std::to_string(row.inputs[0].w));
    const Context ctx = Context::For(mode, 3);
    Engine engine(ctx, NetOf(row, mode), row.inputs);
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, engine.Run(row.inputs, outputs));
    // Copied because the next run overwrites outputs, and the check for halves below is about the
    // first one.
    const Blob actual = outputs[0];
    ExpectBlob(expected, actual, widened * ToleranceOf(mode));
    // Comes after the first run, so the engine was created with AVX at hand and just the second
    // run goes without it.
    const RuledOut no_avx({ZEMRUNNINGMODE_AVX});
    ASSERT_EQ(ZEM_OK, engine.Run(row.inputs, outputs));
    ExpectBlob(expected, outputs[0], widened * ToleranceOf(mode));
    // If mode 0 already gives nothing but halves, the digits can't tell the device from its twin.
    if (DeviceDataType(mode) != ZEM_D3D_FP16 || AreHalves(expected)) continue;
    EXPECT_EQ(road == kOnDevice || (road == kTwinIn13 && mode == kTexHalves), AreHalves(actual));
  }
}

TEST(DeviceConvolution, GivesWhatMode0Gives) {
  // Two groups of 4 channels still run on the device in mode 40; two groups of 3 or of 1 go to the
  // twin in both modes of halves, as do spare weights. In the last case the dilation of 200
  // stretches 3 taps over 401 rows. One row of input with 200 rows of padding on both sides just
  // fills them, so one row comes out.
  const std::pair<Conv, Road> cases[] = {
      {{6, 33}, kOnDevice},
      {{33, 3, 1, 1, 1, 1, 0, 0}, kOnDevice},
      {{4, 6, 1, 1, 2, 2, 0, 0}, kOnDevice},
      {{1, 16}, kOnDevice},
      {{3, 1}, kOnDevice},
      {{1, 1}, kOnDevice},
      {{6, 6, 3, 3, 1, 1, 1, 1, 6}, kOnDevice},
      {{33, 33, 3, 3, 2, 2, 1, 1, 33}, kOnDevice},
      {{3, 3, 1, 5, 1, 1, 0, 2, 3}, kOnDevice},
      {{3, 4, 1, 5, 1, 1, -1, 2}, kOnDevice},
      {{4, 4, 3, 3, 1, 1, 1, 2, 4, 1, 2, false}, kOnDevice},
      {{8, 8, 3, 3, 1, 1, 1, 1, 2}, kTwinIn13},
      {{6, 6, 3, 3, 1, 1, 1, 1, 2}, kTwinInBoth},
      {{2, 4, 3, 3, 1, 1, 1, 1, 2}, kTwinInBoth},
      {{3, 4, 3, 3, 1, 1, 1, 1, 1, 1, 1, true, 40}, kTwinInBoth},
      {{3, 4, 3, 3, 300, 100, 200, 200, 1, 200, 100}, kOnDevice},
  };
  for (const auto& [conv, road] : cases) {
    // A height and width of 1 is less than a 3 x 3 kernel covers, so there the padding decides.
    for (const auto& [h, w] : {std::pair{1, 1}, {5, 7}, {13, 50}})
      ExpectAsPlain(conv.Row(h, w), road);
  }
  ExpectAsPlain(Conv{3, 700}.Row(2, 3));
  ExpectAsPlain(Conv{3, 5, 3, 3, 1, 1, 1, 2, 1, 1, 2}.Row(5, 7, "ConvolutionDilated"));
  // Several strips on each thread.
  ExpectAsPlain(Conv{64, 2}.Row(24, 250));
  // An even kernel with padding on both sides: 2000 + 2 - 2 + 1 = 2001 columns come out, and (33 +
  // 2 - 2) / 2 + 1 = 17 rows.
  ExpectAsPlain(Conv{2, 2, 2, 2, 2, 1, 1, 1, 2}.Row(33, 2000));
}

TEST(DeviceConvolution, AgreesOnEveryRoadAndAnyThreads) {
  // The seed is fixed, so a failing case comes back on the next run. One more pick anywhere shifts
  // all the cases behind it.
  std::mt19937 random(3);
  // Both ends are included: pick(1, 13) is 1 plus a remainder from 0 to 12.
  const auto pick = [&](int least, int most) { return least + int(random() % (most - least + 1)); };
  for (int i = 0; i < 60; ++i) {
    Conv conv = {pick(1, 13), pick(1, 21), pick(1, 4), pick(1, 5), pick(1, 3), pick(1, 3),
                 pick(0, 2),  pick(0, 3),  1,          pick(1, 2), pick(1, 2)};
    if (i % 2 == 0) {  // the shapes with routines of their own
      // The even cases go through the square kernels 1, 3 and 5 in turn, with stride 2 about one
      // time in three. Half the kernel as padding keeps the size at stride 1. The assignment
      // replaces the whole Conv, so its dilation is 1 again.
      const int kernel = 1 + 2 * (i / 2 % 3), stride = pick(0, 2) == 0 ? 2 : 1;
      conv = {conv.inputs, conv.outputs, kernel, kernel, stride, stride, kernel / 2, kernel / 2};
    }
    // Two cases in five have a group for each channel. The outputs have to follow the inputs, or
    // the groups would not divide them.
    if (i % 5 < 2) conv.group = conv.outputs = conv.inputs;
    // Three groups with 4 or 8 inputs and 4, 8 or 12 outputs each, so that groups fill whole
    // texels of four lanes. An i that ends in 2 is not among those of the line above.
    if (i % 10 == 2) conv.group = 3, conv.inputs = 12 * pick(1, 2), conv.outputs = 12 * pick(1, 3);
    const LayerCase row =
        conv.Row(pick(7, 20), pick(9, 70), "ConvActivation",
                 R"("activation_type": "PReLU", )" + Keys({{"num_slope", conv.outputs}}),
                 Weights(conv.outputs, 5));
    SCOPED_TRACE(row.json);
    const Blob expected = Output(row, ZEMRUNNINGMODE_C);
    // Sums of such numbers are exact, so nothing may differ between the roads.
    const ZEMRunningMode_ mode = i / 6 % 2 ? kTexFloats : kTexHalves;
    // One thread with nothing ruled out sets the measure. It has to meet mode 0 within the
    // tolerance, but the roads below have to meet it exactly.
    const Blob first = Output(row, mode);
    ExpectBlob(expected, first, ToleranceOf(mode));
    const Context ctx = Context::For(mode, 3);
    Engine engine(ctx, NetOf(row, mode), row.inputs);
    const auto check = [&](const char* road) {
      SCOPED_TRACE(road);
      std::vector<Blob> outputs;
      ASSERT_EQ(ZEM_OK, engine.Run(row.inputs, outputs));
      ExpectBlob(first, outputs[0], 0);
    };
    WithEachVectorType(check);
    // Ruled out after the vector types have had their turn, as they are meant to run with AVX2
    // where the machine has it.
    const RuledOut no_avx({ZEMRUNNINGMODE_AVX});
    check("without AVX2");
  }
}

TEST(DeviceConvolution, GivesTheBitsOfMode2AndOfOneThread) {
  for (const Conv& conv : {Conv{20, 24, 3, 3, 2, 1}, Conv{40, 40, 1, 1, 1, 1, 0, 0},
                           Conv{30, 30, 3, 3, 1, 1, 1, 1, 30}}) {
    LayerCase row = conv.Row(37, 61);
    // Numbers with all their digits instead of coarse ones. Sums of coarse numbers are exact in
    // any order, so they would hide a road that adds in another order.
    row.inputs = {Noise(1, conv.inputs, 37, 61)};
    // Mode 2 needs AVX2; without it mode 0 is the measure. One thread there against four here, and
    // no tolerance.
    ExpectBlob(Output(row, UseAvx2() ? ZEMRUNNINGMODE_AVX : ZEMRUNNINGMODE_C),
               Output(row, kFloats, 4), 0);
  }
}

// The weight 1 + 0x1.8p-11 lies three quarters of the way from 1 to the next half, 1 + 2^-10.
// Cutting gives 1 and rounding gives the next half, and with an input of 1 the output shows the
// weight itself.
TEST(DeviceConvolution, CutsOrRoundsWeightsToHalves) {
  const LayerCase row = {
      "Convolution", "1 1 1 0 0 1 1", {{1, 1, 1, 1, {1}}}, {}, Word(0) + Floats({1 + 0x1.8p-11f})};
  EXPECT_EQ(std::vector{1.0f}, Output(row, kHalves).values);
  EXPECT_EQ(std::vector{1 + 0x1p-10f}, Output(row, kTexHalves).values);
}

// ---- fused layers

constexpr Conv kDense = {3, 6};
constexpr Conv kDepthwise = {6, 6, 1, 3, 1, 1, 0, 1, 6};
// Groups of 4 channels fill the four lanes of a texel and groups of 3 don't. Modes 39 and 40 have
// a kernel for the first kind and leave the second to the twin.
constexpr Conv kWholeSlices = {8, 8, 3, 3, 1, 1, 1, 1, 2};
constexpr Conv kOddGroups = {6, 6, 3, 3, 1, 1, 1, 1, 2};

// Every row carries min and max, whatever its type. The number of slopes need not fit the outputs:
// some tests give too many or too few on purpose.
LayerCase Activated(const Conv& conv, const std::string& type, int slopes = 0) {
  return conv.Row(5, 19, "ConvActivation",
                  R"("min": 0.25, "max": 1.5, "activation_type": ")" + type + "\", " +
                      Keys({{"num_slope", slopes}}),
                  Weights(slopes, 5));
}

// Behind the convolution stand the means, the variances and then two numbers per channel for the
// scale and its bias. All variances are 4 and eps is 0, so the norm divides by exactly 2. The
// number of channels is a parameter of its own so that a test can make it disagree with the
// outputs.
LayerCase Normalised(const Conv& conv, const char* type, int channels, const char* slope = "0.5",
                     bool scale_bias = true) {
  return conv.Row(
      5, 19, type,
      Keys({{"input_channel", channels},
            {"input_channel_cnt", channels},
            {"scale_bias", scale_bias},
            {"eps", 0}}) +
          ", \"slope\": " + slope,
      Weights(channels, 6) + Floats(std::vector(channels, 4.0f)) + Weights(2 * channels, 7));
}

TEST(DeviceFusedConvolution, EqualsTheSeparateLayers) {
  for (const Conv& conv : {kDense, kDepthwise}) {
    ExpectAsPlain(Activated(conv, "Clip"));
    // One slope for all, one for each of the 6 outputs, and 3 more than needed. Fewer than 6 but
    // more than 1 is refused, as the 5 in a later test shows.
    for (const int slopes : {1, 6, 9}) ExpectAsPlain(Activated(conv, "PReLU", slopes));
    for (const char* type :
         {"ConvTorchBnScaleRelu", "ConvTorchBnScaleReluX", "ConvTorchBnScale", "ConvolutionReLU"}) {
      ExpectAsPlain(Normalised(conv, type, 6), kOnDevice, 2);  // folded numbers are cut
    }
    ExpectAsPlain(Normalised(conv, "ConvolutionReLU", 6, "0"));
    // With scale_bias off its numbers still stand behind the scale, and the layer has to leave
    // them alone.
    ExpectAsPlain(Normalised(conv, "ConvTorchBnScale", 6, "0", false), kOnDevice, 2);
  }
  Conv spare = kDense;
  // Makes weight_data_size 162 + 60 = 222, so the norm's numbers begin 60 places later.
  spare.spare_weights = 60;
  ExpectAsPlain(Activated(spare, "Clip"), kTwinInBoth);
  ExpectAsPlain(Normalised(spare, "ConvTorchBnScale", 6), kTwinInBoth);
}

// The numbers are weight 1, bias 1, mean -1.5, variance 0.25, scale 4 and its bias 5. Dividing by
// the root 0.5 doubles, and taking away the mean adds 3. Folded into one convolution that is a
// weight of 8 and a bias of 25, so an input of 1 gives 33, which a half holds exactly.
TEST(DeviceFusedConvolution, FoldsBiasNormAndScale) {
  // ((1 + 1) x 2 + 3) x 4 + 5
  const LayerCase row = {"ConvTorchBnScale",
                         "",
                         {{1, 1, 1, 1, {1}}},
                         {},
                         Word(0) + Floats({1, 1, -1.5, 0.25, 4, 5}),
                         R"({"output_channel": 1, "kernel": 1, "stride": 1, "pad": 0, "has_bias": 1,
                             "group": 1, "weight_data_size": 1, "input_channel": 1, "eps": 0,
                             "input_channel_cnt": 1, "scale_bias": 1})"};
  for (const ZEMRunningMode_ mode : kDeviceModes) {
    const Context ctx = Context::For(mode);
    Engine engine(ctx, NetOf(row, mode), row.inputs);
    std::vector<Blob> outputs;
    const auto check = [&] {
      ASSERT_EQ(ZEM_OK, engine.Run(row.inputs, outputs));
      EXPECT_EQ(std::vector{33.0f}, outputs[0].values);
    };
    check();
    const RuledOut no_avx({ZEMRUNNINGMODE_AVX});
    check();
  }
}

TEST(DeviceFusedConvolution, RectifiesOnBothRoadsOfModes39And40) {
  for (const Conv& conv : {kWholeSlices, kOddGroups}) {
    for (const auto& [type, high] : {std::pair{"ReLU", INFINITY}, {"ReLU6", 6.0f}}) {
      LayerCase row = Activated(conv, type);
      // Larger inputs push results over 6, so that the upper limit of ReLU6 has something to cut.
      for (float& value : row.inputs[0].values) value *= 4;
      Blob expected = Output(row, ZEMRUNNINGMODE_C);
      // Mode 0 gives values above 7 for ReLU6 too, so it doesn't apply that limit here. The test
      // therefore clamps the numbers itself before it compares.
      ASSERT_GT(std::ranges::max(expected.values), 7);
      for (float& value : expected.values) value = std::clamp(value, 0.0f, high);
      for (const ZEMRunningMode_ mode : {kTexFloats, kTexHalves})
        ExpectBlob(expected, Output(row, mode), ToleranceOf(mode));
    }
  }
}

// Gives the code of the run, not that of the creation. If failing names a call, it fails while the
// engine is built and works again before the run, so an error in the run comes from what the
// creation left behind.
ZEMErrorCode_ Answer(const LayerCase& row, ZEMRunningMode_ mode, const char* failing = nullptr) {
  const Context ctx = Context::For(mode);
  std::optional<FailingCall> failure(failing);
  Engine engine(ctx, NetOf(row, mode), row.inputs);
  failure.reset();
  std::vector<Blob> outputs;
  return engine.Run(row.inputs, outputs);
}

TEST(DeviceFusedConvolution, RefusesWhatItHasNoProgramOrNumbersFor) {
  const std::vector<ZEMRunningMode_> all(std::begin(kDeviceModes), std::end(kDeviceModes));
  // Feeds the layer another number of channels than its weights were made for.
  const auto with_channels = [](LayerCase row, int channels) {
    row.inputs = {Coarse(channels, 4, 4)};
    return row;
  };
  // A layer may stand here twice, because its refusal can log more than one line: the PReLU with 5
  // slopes for 6 outputs does so in the first mode of halves.
  const struct {
    LayerCase row;
    std::vector<ZEMRunningMode_> modes;
    const char* line;
    const char* failing_in_push = nullptr;
  } cases[] = {
      {Activated(kDense, "ReLU"), {kFloats, kHalves}, "_shaders forword not  exist"},
      {Activated(kDense, "ClipGN"), {kFloats}, "_shaders forword not  exist"},
      {Activated(kWholeSlices, "Clip"), {kFloats, kHalves}, "Only.Support.Group.1.and.N"},
      {Normalised(kWholeSlices, "ConvTorchBnScale", 8), all, "OnlySupportGroup1andn"},
      {Activated(kDense, "Tanh"), {kTexFloats, kTexHalves}, "is not supported, type: Tanh"},
      {Activated(kOddGroups, "Tanh"), {kTexFloats, kTexHalves}, "is not supported, type: Tanh"},
      {Activated(kDense, "PReLU", 5), all, "no weights for 6 channels"},
      {Activated(kDense, "PReLU", 5), {kHalves}, "the weights are missing or too few"},
      {Normalised(kDense, "ConvTorchBnScale", 5), {kFloats}, "the weights are missing or too few"},
      {Normalised(kDense, "ConvTorchBnScaleRelu", 5), all, "no weights for 6 channels"},
      {with_channels(kDense.Row(4, 4), 5), all, "does not fit"},
      {with_channels(Activated(kDense, "Clip"), 5), all, "does not fit"},
      {with_channels(Normalised(kDepthwise, "ConvolutionReLU", 6), 12), all, "does not fit"},
      {Conv{3, 0}.Row(4, 4), all, "output_channel:0"},
      {Activated({3, 0}, "Clip"), all, "output_channel:0"},
      {Normalised({3, 0}, "ConvolutionReLU", 1), all, "output_channel:0"},
      {kDense.Row(4, 4), {kFloats}, "CreateRGBATexture.fail", "CreateTexture3D"},
      // More taps than a device's texture is filled with.
      {Conv{1, 1, 628, 628, 1, 1, 314, 314}.Row(1, 1),
       {kFloats, kHalves},
       "CreateRGBATexture.fail"},
      {kDense.Row(4, 4), {kTexFloats}, "[D3D] Conv2D Create failed", "CreateTexture2D"},
      {Activated(kDense, "Clip"), {kHalves}, "create texture failed", "CreateTexture3D"},
  };
  for (const auto& c : cases) {
    for (const ZEMRunningMode_ mode : c.modes) {
      SCOPED_TRACE(c.row.type + " " + c.row.json + ", mode " + std::to_string(mode));
      const LogLines log;
      // The code is the same for all these refusals, so the log line is what tells them apart.
      EXPECT_EQ(ZEM_FAILED, Answer(c.row, mode, c.failing_in_push));
      EXPECT_TRUE(log.Has(c.line)) << c.line;
    }
  }
}

// ---- the kernels of modes 39 and 40

TEST(DeviceConv2D, ChoosesItsKernelOrNone) {
  const Device device;
  const std::vector<float> numbers(1000, 1);
  // Among the refused are groups of 3 channels, 0 groups, a bias that is announced while the
  // pointer is null, and ActKind 3 with 2 slopes or none for 8 outputs.
  const struct {
    zd3d::Conv2DParams params;
    uint32_t mode;
    const char* name;  // empty: refused
    uint32_t slopes = 0;
  } cases[] = {
      {{.StrideW = 2, .InC = 3, .OutC = 5}, 1, "Blob_Conv2D1x1g1_RW_FP32_AL_FP32_1x2x1_T0"},
      {{.DilateW = 2, .InC = 3, .OutC = 5}, 0, "Blob_Conv2DGeneralg1_RW_FP16_AL_FP16_1x2x1_T0"},
      {{.KernelW = 3, .InC = 1, .OutC = 1}, 1, "Blob_Conv2DDWS1D1_RW_FP32_AL_FP32_1x4x1_T0"},
      {{.StrideH = 2, .InC = 6, .OutC = 6, .Groups = 6},
       1,
       "Blob_Conv2DDW_RW_FP32_AL_FP32_1x2x1_T0"},
      {{.InC = 8, .OutC = 8, .Groups = 2}, 1, "Blob_Conv2DGeneralgx_RW_FP32_AL_FP32_1x2x1_T0"},
      {{.InC = 6, .OutC = 6, .Groups = 2}, 1, ""},
      {{.InC = 8, .OutC = 6, .Groups = 4}, 1, ""},
      {{.InC = 4, .OutC = 4, .Groups = 0}, 1, ""},
      {{.InC = 4, .OutC = 4}, 2, ""},
      {{.InC = 4, .OutC = 4, .HasBias = true}, 1, ""},
      {{.InC = 4, .OutC = 4, .Fp32Arith = true}, 0, ""},
      {{.ActKind = 4, .InC = 4, .OutC = 8}, 1, "Blob_Conv2D1x1g1_RW_FP32_AL_FP32_1x2x1_T0", 1},
      {{.ActKind = 3, .InC = 4, .OutC = 8}, 1, "", 2},
      {{.ActKind = 3, .InC = 4, .OutC = 8}, 1, ""},
  };
  const LogLines log;
  zd3d::Conv2DD3D conv;
  for (const auto& c : cases) {
    // An empty name begins with its closing zero, so this expects Create to fail for it.
    EXPECT_EQ(*c.name != 0,
              conv.Create(device.rt->device(), device.rt->immediate_context(), c.mode, &c.params,
                          numbers.data(), nullptr, c.slopes ? numbers.data() : nullptr, c.slopes));
    // All rows share one object, so a refusal also has to clear the name that an earlier row left.
    EXPECT_EQ(c.name, conv.program_name());
  }
  // Eight rows are refused, but one alone gets this line; the others give up for other reasons.
  EXPECT_EQ(1, log.Count("cannot find the byte code"));
  // The last row was refused, so there is no program to run, and Execute has to say so.
  EXPECT_FALSE(conv.Execute(nullptr, nullptr, 1, 1, 1, 1, 1));
}

// Three channels leave the fourth lane of each texel unused. It holds NaN on the way in, which
// would spoil any sum it got into, and it has to be 0 on the way out.
TEST(DeviceConv2D, IgnoresAndClearsSpareLanes) {
  constexpr int kWidth = 19;
  const Device device;
  ID3D11Device* const d3d = device.rt->device();
  // The largest case, a 3 x 3 kernel from 3 to 3 channels, needs 81 of them.
  const std::vector<float> ones(100, 1);
  std::vector<float> texels, expected;
  for (int x = 0; x < kWidth; ++x) {
    texels.insert(texels.end(), {9, 9, 9, NAN});
    // Each sum is at least 9 and is clipped to 2. The lower limit is 1, so clearing the spare lane
    // before the clipping would leave a 1 in it.
    expected.insert(expected.end(), {2, 2, 2, 0});
  }
  const D3D11_TEXTURE3D_DESC desc = {
      kWidth, 1, 1, DXGI_FORMAT_R32G32B32A32_FLOAT, D3D11_USAGE_DEFAULT, kBindBothViews};
  for (const auto& [kernel, groups] : {std::pair{1, 1}, {3, 1}, {3, 3}, {1, 3}}) {
    Ref<ID3D11Texture3D> in, out;
    Ref<ID3D11ShaderResourceView> src;
    Ref<ID3D11UnorderedAccessView> dst;
    d3d->CreateTexture3D(desc, texels.data(), in);
    // The output starts with the same texels, so a lane that isn't written shows up as NaN.
    d3d->CreateTexture3D(desc, texels.data(), out);
    ASSERT_TRUE(CreateSRV(d3d, in, src) && CreateUAV(d3d, out, dst));
    const zd3d::Conv2DParams params = {.ActKind = 2,
                                       .ConstA = 1,
                                       .ConstB = 2,
                                       .KernelH = kernel,
                                       .KernelW = kernel,
                                       .PadL = kernel / 2,
                                       .PadT = kernel / 2,
                                       .InC = 3,
                                       .OutC = 3,
                                       .Groups = groups};
    zd3d::Conv2DD3D conv;
    ASSERT_TRUE(conv.Create(d3d, device.rt->immediate_context(), 1, &params, ones.data(), nullptr,
                            nullptr, 0));
    ASSERT_TRUE(conv.Execute(src, dst, 1, 1, kWidth, 1, kWidth));
    // There is one row in one slice, so the 4 x 19 numbers stand without gaps.
    const auto* results = reinterpret_cast<const float*>(dst->view.data);
    EXPECT_EQ(expected, std::vector(results, results + 4 * kWidth)) << kernel << " " << groups;
  }
}

// ---- deconvolution, the MBMS block, instance norm

TEST(DeviceDeconvolution, GivesWhatMode0Gives) {
  // The first case doubles the image: 7 columns become 6 x 2 - 2 + 4 = 14. The last two both have
  // two groups. The digits show who took the last step, and with padding that is the cut on the
  // device; without padding they are the twin's.
  const std::pair<Conv, Road> cases[] = {
      {{3, 6, 4, 4, 2, 2, 1, 1}, kOnDevice},      {{6, 33, 3, 3, 1, 1, 0, 0}, kOnDevice},
      {{4, 1, 3, 5, 2, 3, 0, 2}, kOnDevice},      {{5, 9, 2, 1, 3, 2, 0, 0}, kOnDevice},
      {{6, 6, 3, 2, 3, 1, 1, 0, 6}, kOnDevice},   {{6, 6, 4, 4, 2, 2, 1, 1, 6}, kOnDevice},
      {{6, 4, 4, 4, 2, 2, 1, 1, 2}, kOnDevice},  // the cut is
      {{6, 4, 2, 2, 2, 3, 0, 0, 2}, kTwinInBoth},
  };
  for (const auto& [conv, road] : cases) {
    for (const auto& [h, w] : {std::pair{1, 1}, {5, 7}, {4, 50}})
      ExpectAsPlain(conv.Row(h, w, "Deconvolution"), road);
  }
  ExpectAsPlain(Conv{3, 5, 3, 3, 1, 1, 1, 2}.Row(5, 7, "Deconvolution"));
  // Each thread makes its rows in several chunks.
  ExpectAsPlain(Conv{2, 16, 5, 4, 3, 2, 1, 1}.Row(14, 1024, "Deconvolution"));
}

TEST(DeviceDeconvolution, InterleavesItsPartsForAnyPadAndThreads) {
  std::mt19937 random(5);
  const auto pick = [&](int least, int most) { return least + int(random() % (most - least + 1)); };
  for (int i = 0; i < 60; ++i) {
    const int stride_h = pick(1, 3), stride_w = pick(2, 4);
    // A kernel is at least as large as its stride, so each output gets a tap. The strides are
    // drawn first because the range of the kernels depends on them.
    Conv conv = {pick(1, 9), pick(1, 21), pick(stride_h, 7), pick(stride_w, 7),
                 stride_h,   stride_w,    pick(0, 4),        pick(0, 9)};
    if (i % 3 == 0) conv.group = conv.outputs = conv.inputs;
    // The least sizes leave something to compare even with the largest padding: 9 rows with stride
    // 1, kernel 1 and padding 4 give 8 - 8 + 1 = 1 row.
    const LayerCase row = conv.Row(pick(9, 20), pick(10, 40), "Deconvolution");
    SCOPED_TRACE(row.json);
    const ZEMRunningMode_ mode = i % 2 ? kFloats : kHalves;
    ExpectBlob(Output(row, ZEMRUNNINGMODE_C), Output(row, mode, 3), ToleranceOf(mode));
  }
}

TEST(DeviceDeconvolution, TakesAStreamInChunks) {
  for (const char* cache : {R"("cache_on_w": 1)", R"("cache_on_h": 1)"}) {
    const LayerCase row = Conv{3, 5, 4, 4, 2, 2, 1, 0}.Row(3, 4, "Deconvolution", cache);
    // One engine gets all the inputs, so what it keeps from one chunk goes into the next. A new
    // context for each mode starts with nothing kept.
    const auto chunks = [&](ZEMRunningMode_ mode) {
      const Context ctx = Context::For(mode);
      Engine engine(ctx, NetOf(row, mode), row.inputs);
      std::vector<Blob> all, outputs;
      for (const uint32_t seed : {1, 2, 3, 4}) {
        // The fourth chunk comes after the cache is cleared, so it has to look like the start of a
        // new stream.
        if (seed == 4) ZEMModelEngineClearCalcCache(engine.handle());
        EXPECT_EQ(ZEM_OK, engine.Run({Coarse(3, 3, 4, seed)}, outputs));
        // With at, a run without outputs ends in an exception instead of a read past the end.
        all.push_back(outputs.at(0));
      }
      return all;
    };
    const std::vector<Blob> expected = chunks(ZEMRUNNINGMODE_C);
    for (const ZEMRunningMode_ mode : kDeviceModes) {
      const std::vector<Blob> actual = chunks(mode);
      for (size_t i = 0; i < expected.size(); ++i)
        ExpectBlob(expected[i], actual[i], ToleranceOf(mode));
    }
  }
}

// Both branches keep the size of the image, as each is padded by half its kernel. Behind the first
// convolution stand its c slopes, one word, the second one's weights and its slopes: for c = 4 and
// a kernel of 5 that is 4 + 1 + 100 + 4 = 109 numbers.
LayerCase Block(int c, int h, int w, int slopes, int second_kernel = 5) {
  const int k = second_kernel;
  const std::string second = Keys({{"output_channel", c},
                                   {"kernel", k},
                                   {"stride", 1},
                                   {"pad", k / 2},
                                   {"has_bias", 0},
                                   {"group", c},
                                   {"weight_data_size", c * k * k},
                                   {"num_slope", slopes}},
                                  "M_");
  return Conv{c, c, 3, 3, 1, 1, 1, 1, c}.Row(h, w, "MBMSBlock",
                                             Keys({{"num_slope", c}}) + ", " + second,
                                             Weights(c + 1 + c * k * k + slopes, 8));
}

TEST(DeviceMBMSBlock, JoinsItsBranchesAtAnyChannel) {
  for (const int c : {1, 3, 4, 6, 33}) {
    ExpectAsPlain(Block(c, 1, 1, c));
    // Odd numbers of channels share one slope in the second branch; even ones have a slope for
    // each channel.
    ExpectAsPlain(Block(c, 13, 50, c % 2 ? 1 : c));
  }
  ExpectAsPlain(Block(4, 5, 7, 4, 3), kTwinInBoth);
  // Five slopes are neither one for all nor one for each of the 6 channels.
  EXPECT_EQ(ZEM_FAILED, Answer(Block(6, 5, 7, 5), kFloats));

  const LayerCase row = Block(7, 40, 60, 7);
  const Context ctx = Context::For(kHalves, 3);
  Engine engine(ctx, NetOf(row, kHalves), row.inputs);
  // Made on one thread with nothing ruled out. The run below has three threads and no AVX and
  // still has to give the same bits.
  const Blob expected = Output(row, kHalves);
  const RuledOut no_avx({ZEMRUNNINGMODE_AVX});
  std::vector<Blob> outputs;
  ASSERT_EQ(ZEM_OK, engine.Run(row.inputs, outputs));
  ExpectBlob(expected, outputs[0], 0);
}

TEST(DeviceInstanceNorm, GivesWhatMode0Gives) {
  // Empty weights turn gamma and beta off; otherwise there have to be two numbers per channel. The
  // eps comes as text, since Keys writes whole numbers.
  const auto row = [](Blob input, const std::string& weights, const char* eps) {
    const bool learned = !weights.empty();
    const std::string keys =
        Keys({{"output_channel_cnt", input.c}, {"has_gamma", learned}, {"has_beta", learned}});
    return LayerCase{
        "InstanceNorm", "", {input}, {}, weights, "{" + keys + ", \"eps\": " + eps + "}"};
  };
  for (const int c : {1, 3, 4, 6, 33}) {
    for (const auto& [h, w] : {std::pair{1, 1}, {5, 7}, {13, 50}})
      ExpectAsPlain(row(Coarse(c, h, w), c == 6 ? "" : Weights(2 * c), "1e-5"));
  }
  ExpectAsPlain(row(Coarse(9, 160, 160), "", "1e-5"));  // threads share its statistics
  // A gamma of 0, a flat plane, a variance and a mean that no half holds.
  const Blob odd = {1, 4, 1, 3, {1, 2, 4, 7, 7, 7, -900, 0, 1000, 2000, 2001, 2001}};
  // The variance of -900, 0 and 1000 is about 602222, far beyond the largest half, 65504. The mean
  // of the last plane is 2000.67, where halves are a whole 1 apart. With an eps of 0 nothing is
  // added to the variance of the flat plane, which is 0.
  ExpectAsPlain(row(odd, Floats({0, 2, 1, 1, 0.5, 3, 0, 0}), "0"));
}

}  // namespace
}  // namespace zem::test
