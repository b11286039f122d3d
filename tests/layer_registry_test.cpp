/*
 * Checks which layer class a running mode gets for a type name, and whether the classes' own
 * statements about data types agree. The first two tests fill a fresh ZEMLayerRegistry with
 * creators whose layers are named after mode and type, so a name such as 14int8 shows where a
 * lookup ended. The later registry tests read the shared registry instead and call InitLayerMap
 * first, so they do not depend on the order of the tests. The last one runs a single ReLU in the
 * modes that the harness lists.
 */
#include "zem/net/zemlayerreg.h"

#include <map>
#include <set>
#include <sstream>
#include <typeindex>

#include <gtest/gtest.h>

#include "net/layer_table.h"
#include "tests/net_harness.h"
#include "tests/test_support.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zempublicfunc.h"

namespace zem {
namespace {

// A creator whose layers bear the mode's number and the type.
LayerCreator Marked(ZEMRunningMode_ mode, const std::string& type) {
  // Captures by value: the type usually arrives as a temporary string made from a row's char
  // pointer, and the creator is called long after that string is gone.
  return [=] {
    auto layer = std::make_shared<ZEMLayer>();
    layer->set_name(std::to_string(mode) + type);
    return layer;
  };
}

std::string Made(const LayerCreator& creator) { return creator ? creator()->name() : "none"; }

// A type that is absent and one whose creator is empty both read as "none", so the expectations
// need no separate case for either.
std::string Made(const LayerCreatorMap& map, const char* type) {
  const auto found = map.find(type);
  return found == map.end() ? "none" : Made(found->second);
}

// "all" is known to every mode that has classes; "avx" to AVX and plain, and so on.
void Fill(ZEMLayerRegistry& registry) {
  // The lists hold the numbers of running modes, and these numbers come back in the names: "int8"
  // under mode 14 makes a layer called 14int8. Mode 0 has all seven types, which makes it the last
  // resort of the chains below.
  const struct {
    const char* type;
    std::vector<int> modes;
  } rows[] = {
      {"all", {0, 1, 2, 12, 14, 15, 21, 22, 23, 27, 28, 45}},
      {"int8", {0, 2, 14}},
      {"weights", {0, 2, 22}},
      {"uint8", {0, 2, 27}},
      {"avx", {0, 2}},
      {"neon", {0, 1, 21}},
      {"plain", {0}},
  };
  for (const auto& row : rows) {
    for (const int number : row.modes) {
      const auto mode = static_cast<ZEMRunningMode_>(number);
      registry.RegisterLayer(mode, row.type, Marked(mode, row.type));
    }
  }
}

TEST(LayerRegistry, CompletesModesAlongTheirChains) {
  ZEMLayerRegistry registry;
  Fill(registry);
  // Some modes take the AVX class only if the processor has AVX2, so their expected name is worked
  // out at run time. Modes such as 25, expected to give 2avx outright, do not depend on that.
  const std::string avx = ZEMDevInfo::IsSupportAVX2(nullptr) ? "2avx" : "0avx";
  // Mode 15 shows the order of a chain. It has "all" itself; "int8" is registered for 0, 2 and 14
  // and comes from 14; "avx" is registered for 0 and 2 and comes from 2; "plain" is left to 0. A
  // chain belongs to the mode that is asked, not to the one it passes through: mode 14 asked for
  // "avx" goes straight to 0. Modes 31, 44 and 50 get nothing, not even from mode 0.
  const struct {
    int mode;
    const char* type;
    std::string made;
  } cases[] = {
      {0, "plain", "0plain"},
      {2, "all", "2all"},
      {2, "plain", "0plain"},
      {12, "all", "12all"},
      {12, "avx", avx},
      {45, "avx", avx},
      {46, "avx", avx},
      {26, "plain", "0plain"},
      {25, "avx", "2avx"},
      {25, "plain", "0plain"},
      {14, "int8", "14int8"},
      {14, "avx", "0avx"},
      {15, "all", "15all"},
      {15, "int8", "14int8"},
      {15, "avx", "2avx"},
      {15, "plain", "0plain"},
      {16, "int8", "14int8"},
      {16, "neon", "1neon"},
      {23, "weights", "22weights"},
      {23, "avx", "2avx"},
      {24, "neon", "1neon"},
      {28, "uint8", "27uint8"},
      {28, "avx", "2avx"},
      {27, "avx", "0avx"},
      {33, "neon", "21neon"},
      {32, "avx", "0avx"},
      {31, "plain", "none"},
      {44, "plain", "none"},
      {50, "plain", "none"},
  };
  // Twice: what one mode was given must not change what others get.
  for (int round = 0; round < 2; ++round) {
    for (const auto& c : cases) {
      // The map is looked up afresh for each case, so the second round would show if completing
      // one mode's map had written borrowed creators into the registry.
      const auto map = registry.GetLayerCreatorMap(static_cast<ZEMRunningMode_>(c.mode));
      EXPECT_EQ(Made(map, c.type), c.made) << c.mode << ' ' << c.type;
    }
  }
}

// Asks by the quantized mode but expects a class of the matching float mode: an AVX2 mode leads to
// 2avx where the processor allows it, the plain int8 mode to 0avx. A type that no mode has must
// give an empty creator, which Made turns into "none".
TEST(LayerRegistry, FindsFp32Classes) {
  ZEMLayerRegistry registry;
  Fill(registry);
  const std::string avx = ZEMDevInfo::IsSupportAVX2(nullptr) ? "2avx" : "0avx";
  EXPECT_EQ(Made(registry.GetFp32LayerCreator(ZEMRUNNINGMODE_AVX2_INT8, "avx")), avx);
  EXPECT_EQ(Made(registry.GetFp32LayerCreator(ZEMRUNNINGMODE_QAT_AVX2_UINT8, "avx")), avx);
  EXPECT_EQ(Made(registry.GetFp32LayerCreator(ZEMRUNNINGMODE_AVX2_INT8, "plain")), "0plain");
  EXPECT_EQ(Made(registry.GetFp32LayerCreator(ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32, "avx")), avx);
  EXPECT_EQ(Made(registry.GetFp32LayerCreator(ZEMRUNNINGMODE_C_INT8, "avx")), "0avx");
  EXPECT_EQ(Made(registry.GetFp32LayerCreator(ZEMRUNNINGMODE_C_INT8, "unknown")), "none");
  // "neon" is registered for modes 0, 1 and 21, so an AVX2 mode has to end at the plain class
  // here.
  EXPECT_EQ(Made(registry.GetNCxHWCxFp32LayerCreator(ZEMRUNNINGMODE_AVX2_NC8HWC8_WTS_INT8_ACT_FP32,
                                                     "neon")),
            "0neon");
}

TEST(LayerRegistry, IsFilledOnce) {
  InitLayerMap();
  // Starts capturing after the first call, so the one line counted comes from the second call,
  // which must succeed without filling the map again.
  test::LogLines log;
  EXPECT_EQ(InitLayerMap(), ZEM_OK);
  EXPECT_EQ(log.Count("layer map inited"), 1);
  const LayerCreatorMap map =
      ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(ZEMRUNNINGMODE_C);
  ASSERT_TRUE(map.count("Input"));
  EXPECT_EQ(map.at("Input")()->least_outputs(), 1);
}

// Calls check(type, layer) for every class that some running mode hands out.
template <typename Check>
void ForEachRegisteredClass(Check check) {
  InitLayerMap();
  // A mode's map also holds what it borrows along its chain, so one class may be checked several
  // times, under different modes. The trace names the mode in which a check failed.
  for (int mode = 0; mode < kUnknownRunningMode; ++mode) {
    for (const auto& [type, create] : ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(
             static_cast<ZEMRunningMode_>(mode))) {
      if (type.starts_with("Test")) continue;  // another test's
      SCOPED_TRACE(type + " in running mode " + std::to_string(mode));
      // The layer lives in a temporary shared pointer that dies at the end of this statement; a
      // check must not keep the reference.
      check(type, *create());
    }
  }
}

// A misspelt type in a back-end's table would leave its class unused, and all tests green.
TEST(LayerRegistry, BackEndsNameTypesOfThePlainMode) {
  const std::set<std::string> without_plain_class = {"ConvolutionIrregularActivation", "Lutu8"};
  InitLayerMap();
  const LayerCreatorMap plain =
      ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(ZEMRUNNINGMODE_C);
  ForEachRegisteredClass([&](const std::string& type, ZEMLayer& layer) {
    // Exactly one of the two must hold: the plain mode has the type, or the type is listed as an
    // exception. A misspelt name fails because neither holds, and an exception that has since
    // gained a plain class fails because both do. The assertion leaves just the lambda, so the
    // remaining classes are still checked.
    ASSERT_NE(plain.contains(type), without_plain_class.contains(type));
    if (!plain.contains(type)) return;
    // A back-end's class must take the place of the plain one without a change to the net, so both
    // have to ask for the same least number of blobs.
    EXPECT_EQ(plain.at(type)()->least_inputs(), layer.least_inputs());
    EXPECT_EQ(plain.at(type)()->least_outputs(), layer.least_outputs());
  });
}

// Which modes compute a type with a class of their own. One that falls back to another mode's gives
// the same results and is only slower, so no other test need notice.
TEST(LayerRegistry, ModesHaveClassesOfTheirOwn) {
  const struct {
    std::vector<int> modes;
    const char* types;
  } rows[] = {
      {{0},
       "BilateralFilter ConnectComponentsLabeling ConstantOps Correlation CumLN Fetch Gather GeLU "
       "Input LogSoftmax Lut MatMul Pad Permute Power Repeat Reshape SENetBlock "
       "Shuffle Slice SmoothWeight Split Stretch2d TorchBnScalePRelu Warp"},
      {{0, 2},
       "Bilinearupsampling Bilinearupsampling2Size CKAlphaAdjust CKAlphaMap CKColorAdjust "
       "CKSUVDistance CKUVDistance CKUVDistanceFilter Clip Concat ConvActivation Convolution "
       "ConvolutionDilated ConvolutionIrregularKernel ConvolutionReLU ConvTorchBnScale "
       "ConvTorchBnScaleRelu ConvTorchBnScaleReluX CplxBN Deconvolution Einsum Eltwise ELU ESF "
       "Filter FilterNorm Fma FrameSmooth FrameSmoothfn GridSampler GroupNorm GRU HSigmoid HSwish "
       "ImgFusion "
       "InstanceNorm LayerNorm Linear LSTM MBMSBlock NearestUnsampling PixelShuffle Pooling PReLU "
       "ReduceMean ReLU ReLUX Scale SeparableConv Sigmoid Softmax Spectrogram Tanh TorchBn "
       "TorchBnFixedParam TorchLstm WaveRnn WeightedStat"},
      {{26, 45, 46},
       "Bilinearupsampling Bilinearupsampling2Size Concat ConvActivation Convolution "
       "ConvolutionDilated ConvolutionIrregularKernel Eltwise Softmax"},
      {{26, 45}, "PReLU"},
      {{45}, "Pad Pooling Tanh"},
      {{45, 46}, "ConvolutionIrregularActivation"},
      {{12, 13, 39, 40},
       "Bilinearupsampling Bilinearupsampling2Size CKAlphaAdjust CKAlphaMap CKColorAdjust "
       "CKSUVDistance CKUVDistance CKUVDistanceFilter Concat ConnectComponentsLabeling "
       "ConvActivation Convolution ConvolutionDilated ConvolutionIrregularKernel ConvolutionReLU "
       "ConvTorchBnScale ConvTorchBnScaleRelu ConvTorchBnScaleReluX Deconvolution Eltwise Fetch "
       "Filter FrameSmooth GridSampler HSigmoid HSwish ImgFusion InstanceNorm Linear MBMSBlock "
       "Permute PixelShuffle Pooling Power PReLU ReduceMean ReLU ReLUX Reshape Scale Shuffle "
       "Sigmoid"},
      {{12, 13}, "Lut Lutu8 Split TorchBn"},
      {{39, 40}, "Softmax"},
      {{14, 15, 22, 23}, "Linear LSTM TorchLstm"},
      {{14, 22}, "Convolution ConvolutionDilated ConvolutionIrregularKernel"},
      {{14},
       "Bilinearupsampling Bilinearupsampling2Size Concat Eltwise Permute Pooling PReLU ReLU ReLUX "
       "Reshape Scale"},
      {{22}, "GRU"},
      {{27, 28},
       "Convolution ConvolutionDilated ConvolutionIrregularKernel ConvolutionReLU Eltwise "
       "PixelShuffle Pooling"},
  };
  std::map<std::string, std::set<int>> expected, own;
  for (const auto& row : rows) {
    // Splits at blanks, so each piece of a literal that is continued on the next line must end
    // with one, or two type names would run together.
    std::istringstream types(row.types);
    for (std::string type; types >> type;) {
      // A type may stand in several rows, whose modes add up: "Pooling" gathers 0, 2, 12, 13, 14,
      // 27, 28, 39, 40 and 45.
      expected[type].insert(row.modes.begin(), row.modes.end());
    }
  }
  InitLayerMap();
  // A class belongs to the first of these modes that has it: none falls back to a later one.
  std::map<std::type_index, int> owners;
  for (const int mode : {0, 2, 12, 13, 14, 22, 27, 15, 23, 26, 28, 39, 40, 45, 46}) {
    const LayerCreatorMap map =
        ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(static_cast<ZEMRunningMode_>(mode));
    for (const auto& [type, modes] : expected) {
      // Not each type is in each map: mode 0, for one, has no ConvolutionIrregularActivation, and
      // at() would throw.
      if (!map.contains(type)) continue;
      const std::shared_ptr<ZEMLayer> layer = map.at(type)();
      const ZEMLayer& made = *layer;
      // emplace leaves an existing entry alone and returns it, so the comparison holds only for
      // the mode that showed the class first. If mode 15 hands out the Convolution class of mode
      // 14, the entry says 14 and nothing is noted for 15. This is why 14 must stand before 15 in
      // the list above.
      if (owners.emplace(typeid(made), mode).first->second == mode) own[type].insert(mode);
    }
  }
  // For a type that no mode owns, own[type] creates an empty set, which then fails the comparison.
  for (const auto& [type, modes] : expected) EXPECT_EQ(modes, own[type]) << type;
}

// The loader believes the flags, the memory plan the types.
TEST(LayerRegistry, ClassesAgreeWithThemselvesOnTheirDataTypes) {
  ForEachRegisteredClass([](const std::string&, ZEMLayer& layer) {
    const auto uses = [&](ZEMDataType_ type) {
      // A layer counts as using a type if it prefers it as input or asks for it when memory is
      // planned; one of the two is enough.
      return layer.perfer_input_data_type() == type || layer.CalcRequirementDataType() == type;
    };
    EXPECT_EQ(uses(ZEM_NHWC4_UINT8), layer.is_support_u8_static_quantize());
    EXPECT_EQ(uses(ZEM_NHWC4_UINT8), layer.is_uint8_layer());
    // A uint8 layer may call itself an int8 layer as well, but then it must not use ZEM_INT8.
    EXPECT_EQ(uses(ZEM_INT8), layer.is_int8_layer() && !layer.is_uint8_layer());
    EXPECT_EQ(layer.is_qat_int8_layer(), layer.is_support_int8_qat_static_quantize());
    // This line and the next are implications, written as "not the first, or the second": a layer
    // without the feature passes whatever its other answers are.
    EXPECT_TRUE(!layer.is_support_dynamic_quantize() || layer.is_int8_layer());
    EXPECT_TRUE(!layer.is_support_wts_int8_act_fp32_quantize() || uses(ZEM_FP32));
  });
}

// The layers' tables leave out what this machine lacks; here that shows.
class TestedModeTest : public testing::TestWithParam<test::TestedMode> {};

TEST_P(TestedModeTest, RunsOnThisMachine) {
  if (!GetParam().IsSupported()) GTEST_SKIP() << "the processor lacks the instructions";
  // No outputs are listed: what counts here is that the net loads and runs with ZEM_OK, not the
  // numbers it gives.
  EXPECT_EQ(ZEM_OK, test::TryLayer({"ReLU", "0", {test::Noise(1, 3, 2, 2)}, {}}, GetParam().mode));
}

// The mode's number becomes the test's suffix; GoogleTest needs suffixes that are unique and free
// of punctuation.
INSTANTIATE_TEST_SUITE_P(Modes, TestedModeTest,
                         testing::ValuesIn(test::TestedModes().begin(), test::TestedModes().end()),
                         [](const auto& info) { return std::to_string(info.param.mode); });

}  // namespace
}  // namespace zem
