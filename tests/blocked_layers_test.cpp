// The channel-blocked modes against mode 0, at the sizes at which blocks and kernels end.
#include <cmath>
#include <list>
#include <sstream>

#include <gtest/gtest.h>
#include <json/json.h>

#include "tests/blob_tensor.h"
#include "tests/test_support.h"
#include "zem/layers/blocked/nc16x_layers.h"
#include "zem/net/zemlayerreg.h"

namespace zem::test {
namespace {

// A mode, the number of lanes in its blocks, and the channel counts to try. The counts end blocks
// at different lanes: with 8 lanes, 13 channels leave 3 spare lanes in the second block and 40
// leave none.
struct BlockedMode {
  ZEMRunningMode_ mode;
  int lanes;
  std::vector<int> channels = {1, 3, 5, 8, 13, 40};
};

// A square convolution from which both the JSON and the matching weight stream are made, so that
// the two can't disagree on the number of weights.
struct Conv {
  int inputs, outputs, kernel;
  int stride = 1, pad = 0, group = 1, dilate = 1;
  // Goes into the JSON as it stands, right before the closing brace, and so has to begin with a
  // comma.
  std::string more = "";

  // Weights without the bias. For 48 inputs, 48 outputs, kernel 3 and 2 groups this is 48 * 48 / 2
  // * 9 = 10368.
  int count() const { return outputs * inputs / group * kernel * kernel; }
  std::string Json() const {
    std::ostringstream text;
    text << R"({"output_channel":)" << outputs << R"(,"kernel":)" << kernel << R"(,"stride":)"
         << stride << R"(,"pad":)" << pad << R"(,"has_bias":1,"group":)" << group << R"(,"dilate":)"
         << dilate << R"(,"weight_data_size":)" << count() << more << "}";
    return text.str();
  }
  // The stream is a zero word, count() weights and then one bias value for each output, because
  // Json() always asks for a bias. Slopes for a PReLU are appended by the caller.
  std::string Weights(int seed = 5) const {
    return Word(0) + Floats(Noise(1, 1, 1, count() + outputs, seed).values);
  }
};

std::string Slopes(int count) { return Floats(Noise(1, 1, 1, count, 9).values); }

// The tile filter adds in another order, so what counts is the output's range.
void ExpectClose(const Blob& expected, const Blob& actual, double share = 1e-4) {
  // The outer parentheses keep the preprocessor from taking the commas inside the braces for
  // separators of macro arguments.
  ASSERT_EQ((std::vector{expected.n, expected.c, expected.h, expected.w}),
            (std::vector{actual.n, actual.c, actual.h, actual.w}));
  // The largest magnitude among the expected values. If they are all 0, or if share is 0, the
  // tolerance is 0 and the values have to be equal.
  float range = 0;
  for (const float value : expected.values) range = std::max(range, std::abs(value));
  for (size_t i = 0; i < expected.values.size(); ++i) {
    ASSERT_NEAR(expected.values[i], actual.values[i], share * range) << "element " << i;
  }
}

// Also called on a layer that has already run, to replace its weights. SyncParamToDev has to
// follow each LoadBin here, as it does after the first load.
void Load(ZEMLayer& layer, const std::string& weights) {
  std::istringstream stream(weights);
  EXPECT_EQ(ZEM_OK, layer.LoadBin(stream));
  EXPECT_EQ(ZEM_OK, layer.SyncParamToDev());
}

// Builds a layer from the registry without a net: type, then parameters, then weights. What it
// returns can go straight to Forward().
std::shared_ptr<ZEMLayer> Make(ZEMRunningMode_ mode, const std::string& type,
                               const std::string& json, const std::string& weights = "") {
  InitLayerMap();
  const auto layer = ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(mode).at(type)();
  layer->set_layer_type(type);
  Json::Value param;
  std::istringstream(json) >> param["layer_param"];
  EXPECT_EQ(ZEM_OK, layer->LoadParamJson(param, true));
  Load(*layer, weights);
  return layer;
}

// work(spare lane) for all of a tensor in blocks.
template <class Work>
void ForSpareLanes(ZEMBuff& buff, int lanes, Work work) {
  // Rounds up, so that a block that is only partly used counts as well: 13 channels in 8 lanes
  // make 2 blocks.
  const int blocks = (buff.c() + lanes - 1) / lanes, pixels = buff.h() * buff.w();
  float* data = static_cast<float*>(buff.data());
  for (int i = 0; i < buff.n() * blocks * pixels * lanes; ++i) {
    // The data is ordered by image, block, pixel and lane. With 13 channels, 8 lanes and 6 pixels,
    // i = 53 is in block 53 / 8 / 6 = 1 and lane 5. That would be channel 13, one behind the last,
    // so the lane is spare.
    if (i / lanes / pixels % blocks * lanes + i % lanes >= buff.c()) work(data[i]);
  }
}

// With more than one lane the inputs are blocks with NaN in their spare lanes, and so must the
// output be, with 0 there.
Blob Forward(ZEMLayer& layer, const std::vector<Blob>& blobs, int lanes = 1) {
  // Lives for this call only, while the layer may be used for many calls, each with another
  // Resource.
  const Resource resource;
  ZEMLayer::Tensors inputs, outputs = {std::make_shared<ZEMTensor>()};
  std::shared_ptr<ZEMBuff> buff;
  for (const Blob& blob : blobs) {
    inputs.push_back(TensorOf(resource, blob));
    if (lanes == 1) continue;
    inputs.back()->GenerateData(resource.rt(), BlockedType(lanes), true, false);
    inputs.back()->GetDataBuff2Write(BlockedType(lanes), buff);
    ForSpareLanes(*buff, lanes, [](float& lane) { lane = NAN; });
  }
  // Tells the layer before it runs that its inputs come in blocks. Without this call, as for one
  // lane, it gets them as planes.
  if (lanes > 1) layer.FollowInput(BlockedType(lanes));
  EXPECT_EQ(ZEM_OK, layer.Forward(resource.rt(), false, inputs, outputs));
  if (lanes > 1) {
    // Asks for the blocks before BlobOf() below copies the result out as planes. An output that
    // the layer left in planes fails here.
    EXPECT_EQ(ZEM_OK, outputs[0]->GetDataBuff2Read(BlockedType(lanes), buff)) << "left in planes";
    int dirty = 0;
    // NaN != 0 is true, so a NaN that came through from the input counts as dirty too, while -0
    // doesn't.
    ForSpareLanes(*buff, lanes, [&](float lane) { dirty += lane != 0; });
    EXPECT_EQ(0, dirty) << "spare lanes";
  }
  return BlobOf(resource, *outputs[0]);
}

// Runs each test once for every mode in the instantiation at the end, and skips it if the
// processor can't use blocks of that size. Compare() does the work for most tests: it makes a mode
// 0 layer and one of the tested mode from the same JSON and weights, then runs both on the same
// inputs.
class Blocked : public testing::TestWithParam<BlockedMode> {
 protected:
  void SetUp() override {
    if (!UseBlocks(BlockedType(lanes()))) GTEST_SKIP() << "the processor lacks the instructions";
  }
  static ZEMRunningMode_ mode() { return GetParam().mode; }
  static int lanes() { return GetParam().lanes; }

  // One layer serves all cases, as in a net from the pool.
  static void Compare(const std::string& type, const std::string& json,
                      const std::vector<std::vector<Blob>>& cases,
                      const std::string& weights = "") {
    const auto plain = Make(ZEMRUNNINGMODE_C, type, json, weights);
    const auto layer = Make(mode(), type, json, weights);
    // Mode NC4HW4 refuses a convolution with kernel 1 for more than one image, so the first input
    // is replaced by a single one. The comma in the search text keeps a kernel of 11 from
    // matching.
    const bool one_image =
        mode() == ZEMRUNNINGMODE_AVX_NC4HW4 && json.find(R"("kernel":1,)") != std::string::npos;
    // Takes a copy of each case, as the first input may be replaced.
    for (std::vector<Blob> inputs : cases) {
      Blob& in = inputs[0];
      if (one_image) in = Noise(1, in.c, in.h, in.w);
      SCOPED_TRACE(testing::Message()
                   << type << json << " on " << in.c << "x" << in.h << "x" << in.w);
      const Blob expected = Forward(*plain, inputs);
      ExpectClose(expected, Forward(*layer, inputs, lanes()));
      // A layer that can also start from planes is run again on them. It has just worked on
      // blocks, so this also shows that it can change from one to the other.
      if (layer->reads_planes()) ExpectClose(expected, Forward(*layer, inputs));
    }
  }
  // Two images for each width from 1 to 30. A step of 7 gives the widths 1, 8, 15, 22 and 29.
  static std::vector<std::vector<Blob>> Widths(int channels, int height, int step = 1) {
    std::vector<std::vector<Blob>> cases;
    for (int w = 1; w <= 30; w += step) cases.push_back({Noise(2, channels, height, w)});
    return cases;
  }
};

// The same for what a mode takes from mode 2.
class StaysInBlocks : public Blocked {};

TEST_P(Blocked, ConvolvesAllChannelsAndWidths) {
  for (const int c : GetParam().channels) {
    // Kernel 1, then kernel 3 with stride 1 and 2, then three depthwise ones, with as many groups
    // as channels. The last has kernel 5 and dilation 2, so it spans 9 pixels, which its border of
    // 4 makes up for.
    for (const Conv& conv :
         {Conv{c, 20, 1}, Conv{c, 11, 3, 1, 1}, Conv{c, c, 3, 2, 1}, Conv{c, c, 3, 1, 1, c},
          Conv{c, c, 3, 2, 1, c}, Conv{c, c, 5, 2, 4, c, 2}}) {
      // Only 5 and 8 channels go through every width. The others take every fourth, and those
      // above 13 channels every seventh.
      Compare("Convolution", conv.Json(),
              Widths(c, 7,
                     c > 13             ? 7
                     : c == 5 || c == 8 ? 1
                                        : 4),
              conv.Weights());
    }
  }
}

TEST_P(Blocked, ConvolvesOddShapes) {
  // Among these are groups of several channels, such as 16 inputs in 2 groups of 8, and a border
  // of 5 around kernel 3, where the outermost windows hold no input at all. The 1 x 1 picture
  // below makes kernels reach over both edges at once.
  const Conv convs[] = {{16, 24, 3, 1, 1, 2},  {12, 12, 3, 1, 1, 4}, {48, 48, 3, 1, 1, 2},
                        {32, 64, 1, 1, 0, 2},  {18, 6, 1, 1, 0, 3},  {9, 17, 3, 1, 1},
                        {9, 17, 5, 1, 2},      {8, 8, 3, 1, 5},      {3, 17, 7, 2, 3},
                        {5, 9, 3, 1, 2, 1, 2}, {9, 9, 3, 1, 3, 9},   {9, 9, 1, 1, 0, 9},
                        {6, 12, 3, 1, 1, 6},   {2, 9, 5, 2, 2},      {34, 34, 3, 1, 1, 2}};
  for (const Conv& conv : convs) {
    const int c = conv.inputs;
    Compare(
        "Convolution", conv.Json(),
        {{Noise(1, c, 1, 1)}, {Noise(2, c, 2, 5)}, {Noise(1, c, 15, 15)}, {Noise(1, c, 23, 30)}},
        conv.Weights());
  }
  // Rows so long that their borders aren't copied.
  for (const Conv& conv : {Conv{17, 70, 3, 1, 1}, Conv{5, 40, 5, 3, 2}, Conv{32, 32, 3, 2, 2, 2, 3},
                           Conv{5, 3, 3, 1, 1, 1, 16}, Conv{5, 9, 1, 2, 2}}) {
    if (conv.kernel == 1 && GetParam().mode == ZEMRUNNINGMODE_AVX_NC4HW4) continue;  // refused
    // The smallest height at which a kernel of 3 rows still fits, but at least 3. For dilation 16
    // and border 1 it is 32 - 2 + 1 = 31: the kernel spans 33 rows, the borders give 2 of them,
    // and one output row results.
    const int height = std::max(2 * conv.dilate - 2 * conv.pad + 1, 3);
    Compare("Convolution", conv.Json(), {{Noise(1, conv.inputs, height, 32 * conv.pad)}},
            conv.Weights());
  }
  // Several strips of rows.
  for (const Conv& conv :
       {Conv{3, 40, 3, 2, 1}, Conv{24, 8, 3, 2, 1}, Conv{24, 40, 1}, Conv{17, 17, 3, 1, 1, 17},
        Conv{12, 12, 3, 1, 1, 4}, Conv{40, 8, 1, 2}}) {
    if (conv.kernel < conv.stride && lanes() == 4) continue;  // refused
    Compare("Convolution", conv.Json(), {{Noise(1, conv.inputs, 37, 130)}}, conv.Weights());
  }
}

TEST_P(Blocked, TellsRowsFromColumns) {
  // Kernel, stride, border and dilation: down, then across.
  constexpr const char* kKeys[] = {"kernel_h", "kernel_w", "stride_h", "stride_w",
                                   "pad_y",    "pad_x",    "dilate_y", "dilate_x"};
  // Each row follows the order of kKeys. The first shape has a border only at the sides, so a
  // layer that mixed up the two directions would give an output of another shape.
  constexpr int kShapes[][8] = {{3, 3, 1, 1, 0, 1, 1, 1},
                                {3, 3, 2, 1, 2, 1, 1, 1},
                                {2, 5, 1, 2, 1, 2, 3, 1},
                                {1, 1, 2, 1, 0, 0, 1, 1}};
  for (const auto& shape : kShapes) {
    for (const int group : {1, 9}) {
      if (shape[0] == 1 && group == 1 && lanes() == 4) continue;  // refused
      // For the third shape with 9 groups this is 9 * 9 / 9 * 2 * 5 = 90 weights, to which the
      // stream adds 9 bias values.
      const int count = 9 * 9 / group * shape[0] * shape[1];
      std::ostringstream json;
      json << R"({"output_channel":9,"has_bias":1,"group":)" << group;
      for (int i = 0; i < 8; ++i) json << ",\"" << kKeys[i] << "\":" << shape[i];
      json << R"(,"weight_data_size":)" << count << "}";
      // The JSON has kernel_h and kernel_w in place of kernel, so Compare() finds no kernel of 1
      // in it and keeps both images.
      Compare("Convolution", json.str(), {{Noise(2, 9, 18, 70)}}, Word(0) + Slopes(count + 9));
    }
  }
}

TEST_P(Blocked, ActivatesBehindEveryKindOfConvolution) {
  for (Conv conv : {Conv{13, 13, 1}, Conv{13, 13, 3, 1, 1}, Conv{3, 13, 3, 2, 1},
                    Conv{37, 37, 3, 1, 1, 37}, Conv{6, 6, 5, 2, 1, 6}, Conv{12, 12, 3, 1, 1, 4}}) {
    const std::vector<Blob> in = {Noise(1, conv.inputs, 16, 15)};
    // The lower limit lies above 0, so a layer that treated every Clip as a ReLU with an upper
    // limit would give other values.
    conv.more = R"(,"activation_type":"Clip","min":2,"max":20)";
    Compare("ConvActivation", conv.Json(), {in}, conv.Weights());
    conv.more = R"(,"activation_type":"Clip","min":0,"max":6)";
    Compare("ConvActivation", conv.Json(), {in}, conv.Weights());
    // Either one slope for all channels or one for each output channel.
    for (const int slopes : {1, conv.outputs}) {
      conv.more = R"(,"activation_type":"PReLU","num_slope":)" + std::to_string(slopes);
      Compare("ConvActivation", conv.Json(), {in}, conv.Weights() + Slopes(slopes));
    }
    conv.more = R"(,"activation_type":"relu")";
    Compare("ConvActivation", conv.Json(), {in}, conv.Weights());

    conv.more = R"(,"activation_type":"ReLU")";
    // The reference for this spelling is made from a plain convolution, with the negative values
    // set to 0 afterwards.
    Blob expected =
        Forward(*Make(ZEMRUNNINGMODE_C, "Convolution", conv.Json(), conv.Weights()), in);
    for (float& value : expected.values) value = std::max(value, 0.0f);
    const char* type = lanes() == 4 ? "ConvActivation" : "ConvolutionIrregularActivation";
    const auto layer = Make(mode(), type, conv.Json(), conv.Weights());
    ExpectClose(expected, Forward(*layer, in, lanes()));
    // From here to the end of the loop body the AVX mode is ruled out. The layer, which has
    // already run on blocks, now gets planes and has to give exactly the values of the reference.
    const RuledOut no_kernels({ZEMRUNNINGMODE_AVX});
    ExpectClose(expected, Forward(*layer, in), 0);
  }
}

TEST_P(Blocked, PacksTheWeightsOfTheLastLoad) {
  for (Conv conv : {Conv{9, 9, 1}, Conv{9, 9, 3, 1, 1}, Conv{9, 9, 3, 1, 1, 9}}) {
    conv.more = R"(,"activation_type":"PReLU","num_slope":9)";
    const std::vector<Blob> in = {Noise(1, 9, 16, 16)};
    // Other weights of the same shape, with all nine slopes equal to 3, so that weights or slopes
    // left over from the first load would show.
    const std::string other = conv.Weights(6) + Floats(std::vector<float>(9, 3));
    const auto layer = Make(mode(), "ConvActivation", conv.Json(), conv.Weights() + Slopes(9));
    // The result isn't needed. This run gives the layer the chance to pack its first weights,
    // which the next load then has to replace.
    Forward(*layer, in, lanes());
    Load(*layer, other);
    ExpectClose(Forward(*Make(ZEMRUNNINGMODE_C, "ConvActivation", conv.Json(), other), in),
                Forward(*layer, in, lanes()));
  }
}

// A layer keeps its weights in the kernels' order only, from which others must find theirs.
TEST_P(Blocked, GivesBackWeightsThatItHasReordered) {
  for (const Conv& conv : {Conv{17, 21, 1}, Conv{1, 21, 3, 2, 1}, Conv{17, 17, 3, 2, 1},
                           Conv{12, 12, 3, 1, 1, 4}, Conv{21, 21, 3, 1, 1, 21}}) {
    SCOPED_TRACE(conv.Json());
    const std::vector<Blob> in = {Noise(1, conv.inputs, 9, 11)};
    const std::vector<float> values = Noise(1, 1, 1, conv.count(), 5).values;
    // Gives the layer an array of weights through set_weight() and returns the owning pointer, so
    // that the caller decides whether somebody besides the layer keeps the array alive. The bias
    // stays the one from loading. The spare floats behind the weights are zeroed by make_shared.
    const auto hand_over = [&](ZEMLayer& layer) {
      const auto array = std::make_shared<float[]>(conv.count() + ZEMConvolution::kSpareWeights);
      std::ranges::copy(values, array.get());
      dynamic_cast<ZEMConvolution&>(layer).set_weight({array, array.get()});
      EXPECT_EQ(ZEM_OK, layer.SyncParamToDev());
      return array;
    };
    const auto make = [&] { return Make(mode(), "Convolution", conv.Json(), conv.Weights(6)); };

    const auto asked = make(), loaded = make(), ruled_out = make(), shared = make();
    // Keeps only a weak pointer, so the layer is left as the sole owner. If the array is gone
    // after the run, the layer has dropped the plain order and holds just its own.
    const std::weak_ptr<float[]> array = hand_over(*asked);
    const Blob out = Forward(*asked, in, lanes());
    EXPECT_TRUE(array.expired()) << "two copies";
    const float* weight = dynamic_cast<ZEMConvolution&>(*asked).weight();
    // The weights have to come back in their first order and with the same bits, though the array
    // they came from no longer exists.
    EXPECT_EQ(values, std::vector(weight, weight + conv.count()));
    Forward(*asked, in, lanes());
    // Another run must neither move nor drop the array that weight() gave out, as the caller may
    // still hold the pointer.
    EXPECT_EQ(weight, dynamic_cast<ZEMConvolution&>(*asked).weight());

    hand_over(*loaded);
    Forward(*loaded, in, lanes());
    // Syncs again without new weights. The layer must not take the reordered weights for plain
    // ones and reorder them a second time, which would change the output.
    EXPECT_EQ(ZEM_OK, loaded->SyncParamToDev());
    EXPECT_EQ(out.values, Forward(*loaded, in, lanes()).values);

    // Here the test stays an owner, so the layer has no reason to rebuild anything: weight() has
    // to return the very same array.
    const auto hosts = hand_over(*shared);
    Forward(*shared, in, lanes());
    EXPECT_EQ(hosts.get(), dynamic_cast<ZEMConvolution&>(*shared).weight());

    hand_over(*ruled_out);
    Forward(*ruled_out, in, lanes());
    // After a run on blocks the layer is sent to planes without the AVX kernels. The code that
    // then computes needs the weights in plain order.
    const RuledOut no_kernels({ZEMRUNNINGMODE_AVX});
    ExpectClose(out, Forward(*ruled_out, in));
  }
}

// For one picture the weights of the tile filter's points are made on every run, some inputs at a
// time. For two they are kept.
TEST_P(Blocked, GivesTheSameBitsWhereWeightsAreMadeAnew) {
  const Conv conv = {290, 101, 3, 1, 1, 1, 1, R"(,"activation_type":"PReLU","num_slope":101)"};
  const Blob one = Noise(1, 290, 23, 30);
  // The same picture twice. Two images select the way that keeps the weights, and since both
  // halves have the same input, the first half can be compared with a run on one image.
  Blob two = one;
  two.n = 2;
  two.values.insert(two.values.end(), one.values.begin(), one.values.end());
  Net net = NetOf({"ConvActivation", "", {one}, {}, conv.Weights() + Slopes(101), conv.Json()},
                  ZEMRUNNINGMODE_AVX);
  std::vector<Blob> planar, kept, made;
  ASSERT_EQ(ZEM_OK, RunNet(net, {one}, planar));
  net.mode = mode();
  ASSERT_EQ(ZEM_OK, RunNet(net, {two}, kept));
  // Cuts the result down to the first image.
  kept[0].n = 1;
  kept[0].values.resize(kept[0].values.size() / 2);
  // The planar run only shows that the numbers are right, within a tolerance. Between kept and
  // newly made weights the bits have to agree, with 1 thread and with 3.
  ExpectClose(planar[0], kept[0]);
  for (const int threads : {1, 3}) {
    const Context ctx(threads);
    ASSERT_EQ(ZEM_OK, Engine(ctx, net, {one}).Run({one}, made));
    EXPECT_EQ(kept[0].values, made[0].values) << threads << " threads";
  }
}

// The plain layer computes those, on planes and with a border.
TEST_P(Blocked, AsksForTheMemoryOfConvolutionsWithSpareWeights) {
  // Both layers state twice the weights they need: 270 where 3 inputs, 5 outputs and kernel 3 take
  // 135, and 450 in place of 225. The stream holds all of them, each time followed by 5 bias
  // values, hence 275 and 455.
  const Net net = {
      "Input i 0 1 in\nConvolution a 1 1 in mid 5 3 1 1 1 1 270\n"
      "Convolution b 1 1 mid out 5 3 1 1 1 1 450\n",
      {"in"},
      {"out"},
      Word(0) + Floats(Noise(1, 1, 1, 275).values) + Word(0) + Floats(Noise(1, 1, 1, 455).values),
      mode()};
  const LogLines log;
  std::vector<Blob> out;
  for (const Blob& picture : {Noise(2, 3, 6, 7), Noise(1, 3, 40, 61)})
    ASSERT_EQ(ZEM_OK, RunNet(net, {picture}, out));
  EXPECT_TRUE(log.Has("reads only the first"));
  EXPECT_FALSE(log.Has("the remain size"));
}

TEST_P(Blocked, RefusesTooFewSlopes) {
  // 12 slopes for 13 outputs: neither one for all nor one for each. The stream also has 12, so
  // it's the count that fails and not the reading.
  const Conv conv = {3, 13, 3, 1, 1, 1, 1, R"(,"activation_type":"PReLU","num_slope":12)"};
  const LayerCase row = {"ConvActivation", "", {Noise(1, 3, 4, 4)}, {}, conv.Weights() + Slopes(12),
                         conv.Json()};
  EXPECT_EQ(ZEM_FAILED, TryLayer(row, mode()));
}

TEST_P(Blocked, ComputesTheOtherLayers) {
  for (const int c : GetParam().channels) {
    const auto widths = Widths(c, 3, 5);
    Compare("Softmax", "{}", widths);
    Compare("Bilinearupsampling", R"({"stride":2})", widths);
    Compare("Bilinearupsampling2Size", R"({"obj_width":7,"obj_height":2,"align_corners":0})",
            widths);
    // Eltwise gets full inputs and three smaller ones: plane has one channel, pixel one place for
    // each channel, and value a single number for each image. They come in both orders, because
    // with the coefficients 2 and -1 the order of the inputs changes the result.
    const Blob a = Noise(2, c, 3, 7), b = Noise(2, c, 3, 7, 2), plane = Noise(2, 1, 3, 7, 3);
    const Blob pixel = Noise(2, c, 1, 1, 4), value = Noise(2, 1, 1, 1, 5);
    for (const char* json : {R"({"op_type":0})", R"({"op_type":2})",
                             R"({"op_type":1,"num_coeffs":2,"num_coeffs_param":[2,-1]})"}) {
      Compare("Eltwise", json,
              {{a, b}, {a, plane}, {plane, a}, {a, pixel}, {pixel, a}, {a, value}, {value, a}});
    }
    // The second input starts wherever the first one ends. With 5 channels and 8 lanes that is
    // lane 5 of the first block, so its channels have to be shifted across blocks, and the third
    // input starts somewhere else again.
    for (const int other : {2, 5, 16, 21}) {
      Compare("Concat", "{}", {{a, Noise(2, other, 3, 7, 6), b}});
    }
    Compare("Concat", R"({"concat_mode":1,"constant_size":84})", {{a, b}}, Slopes(84));
  }
}

// On x + 10 y.
TEST_P(Blocked, PoolsWithThePlainGeometry) {
  Blob ramp = {1, 1, 5, 5, {}};
  for (int i = 0; i < 25; ++i) ramp.values.push_back(i % 5 + i / 5 * 10);
  std::vector<Blob> out;
  ASSERT_EQ(ZEM_OK, RunNet(NetOf({"Pooling", "0 3 1 1 0", {ramp}, {}}, mode()), {ramp}, out));
  // The window of the first pixel reaches over the border and covers x and y from 0 to 1, where
  // the largest value is 1 + 10 * 1 = 11.
  EXPECT_EQ(11, out[0].values[0]);
  Net net = NetOf({"Pooling", "1 2 2 0 0", {ramp}, {}}, mode());
  net.training_tool = 3;
  ASSERT_EQ(ZEM_OK, RunNet(net, {ramp}, out));
  // The fifth row and column give a third window in each direction, which sticks out of the
  // picture. The average counts only what lies inside: 9 is (4 + 14) / 2, and 44 is the last
  // corner alone, while 5.5 is (0 + 1 + 10 + 11) / 4.
  ExpectBlob({1, 1, 3, 3, {5.5, 7.5, 9, 25.5, 27.5, 29, 40.5, 42.5, 44}}, out[0]);
}

TEST_P(Blocked, RunsAWholeNetAtTwoSizesOnAnyThreads) {
  // In the order of c0 to c4 below, since the weights are appended in this order. They have to
  // match the net's text: c3 has 40 inputs because cat joins two blobs of 20 channels, which makes
  // 13 * 40 = 520 weights.
  const Conv convs[] = {
      {3, 20, 3, 1, 1}, {20, 20, 3, 1, 1}, {20, 20, 3, 1, 1, 20}, {40, 13, 1}, {13, 9, 5, 1, 2}};
  // Blob b is read by three layers and m by two. With in-place work, an activation must not
  // overwrite such a blob while another layer still needs it.
  Net net = {R"(Input i 0 1 in
Convolution c0 1 1 in a 20 3 1 1 1 1 540
ReLU r0 1 1 a b 0
Convolution c1 1 1 b c 20 3 1 1 1 1 3600
ReLU r1 1 1 c d 0.1
Eltwise sum 2 1 b d e 1 0
Convolution c2 1 1 e f 20 3 1 1 1 20 180
Concat cat 2 1 f b g
Pooling pool 1 1 g h 0 3 2 0 0
Convolution c3 1 1 h j 13 1 1 0 1 1 520
Sigmoid s 1 1 j k
NearestUnsampling up 1 1 k l 2
Bilinearupsampling wide 1 1 l wide 2
Convolution c4 1 1 wide m 9 5 1 2 1 1 2925
Softmax soft 1 1 m out 0 0 0
ReLU r2 1 1 m side 0)",
             {"in"},
             {"out", "side"}};
  for (const Conv& conv : convs) {
    Blob weights = Noise(1, 1, 1, conv.count() + conv.outputs);
    for (float& weight : weights.values) weight *= 0.2f;
    net.weights += Word(0) + Floats(weights.values);
  }
  net.training_tool = 3;
  for (const bool inplace : {false, true}) {
    net.inplace = inplace;
    // Both contexts serve the two sizes in turn, so whatever they keep from the smaller picture
    // must not disturb the larger one.
    const Context one(1), eight(8);
    for (const int size : {1, 2}) {
      const std::vector<Blob> in = {Noise(1, 3, 18 * size, 21 * size)};
      std::vector<Blob> plain, planar, alone, shared;
      net.mode = ZEMRUNNINGMODE_C;
      ASSERT_EQ(ZEM_OK, RunNet(net, in, plain));
      net.mode = ZEMRUNNINGMODE_AVX;
      ASSERT_EQ(ZEM_OK, Engine(eight, net, in).Run(in, planar));
      net.mode = mode();
      ASSERT_EQ(ZEM_OK, Engine(one, net, in).Run(in, alone));
      ASSERT_EQ(ZEM_OK, Engine(eight, net, in).Run(in, shared));
      // Against mode 0 a tolerance applies, for the planar mode as well. Between 1 and 8 threads
      // of the same mode the bits have to agree, for both outputs.
      for (size_t i = 0; i < plain.size(); ++i) {
        ExpectClose(plain[i], planar[i]);
        ExpectClose(plain[i], alone[i]);
        EXPECT_EQ(alone[i].values, shared[i].values);
      }
    }
  }
}

// With in-place work the convolution does it; without, the layer itself.
TEST_P(Blocked, TakesOverTheActivationBehindAConvolution) {
  // The layer's line in the net and the weights that follow those of the convolution. Only the
  // PReLU has some, one slope for each of the 20 channels.
  const std::pair<std::string, std::string> layers[] = {{"ReLU r 1 1 a b 0", ""},
                                                        {"ReLU r 1 1 a b 0.25", ""},
                                                        {"ReLUX r 1 1 a b 0.5", ""},
                                                        {"PReLU r 1 1 a b 20", Slopes(20)},
                                                        {"Sigmoid r 1 1 a b", ""}};
  for (const Conv& conv : {Conv{20, 20, 1}, Conv{20, 20, 3, 1, 1}, Conv{20, 20, 3, 2, 1},
                           Conv{20, 20, 3, 1, 1, 20}, Conv{20, 20, 3, 2, 1, 20}}) {
    for (const auto& [line, weights] : layers) {
      std::ostringstream text;
      // The last layer enlarges by 1 and so changes nothing. It keeps b from being an output of
      // the net, so the activation lies between two layers.
      text << "Input i 0 1 in\nConvolution c 1 1 in a 20 " << conv.kernel << " " << conv.stride
           << " " << conv.pad << " 1 " << conv.group << " " << conv.count() << "\n"
           << line << "\nNearestUnsampling u 1 1 b out 1";
      SCOPED_TRACE(text.str());
      Net net = {text.str(), {"in"}, {"out"}, conv.Weights() + weights, mode()};
      const std::vector<Blob> in = {Noise(1, 20, 8, 33)};
      std::vector<Blob> apart, merged;
      net.inplace = false;
      ASSERT_EQ(ZEM_OK, RunNet(net, in, apart));
      net.inplace = true;
      ASSERT_EQ(ZEM_OK, RunNet(net, in, merged));
      // Equal bits, not just close ones: whether the convolution or the layer itself applies the
      // activation must not be visible in the result.
      EXPECT_EQ(apart[0].values, merged[0].values);
    }
  }
}

// Notes in which types its input holds data, and passes it on.
class Witness : public ZEMLayer {
 public:
  // Static because the net creates the layer through the registry and the test never holds the
  // object. It keeps what the latest run with data saw, as runs for shapes alone don't touch it.
  static inline bool saw_planes = false;

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override {
    if (!shape_only) saw_planes = inputs[0]->IsDataTypeValid(ZEM_FP32);
    return GenerateBlobData(ZEM_FP32, rt, shape_only, inputs, outputs);
  }
};

TEST_P(Blocked, MakesNoPlanesBetweenAConvolutionAndWhatFollows) {
  // Registered for mode 0, although the nets below run in the blocked modes. Both tests that use
  // the type register it, so that each can also run alone.
  ZEMLayerRegistry::ShareRegistry()->RegisterLayer(ZEMRUNNINGMODE_C, "TestInputTypes",
                                                   [] { return std::make_shared<Witness>(); });
  Net net = {R"(Input i 0 1 in
Convolution c 1 1 in a 5 3 1 1 1 1 135
ReLU r 1 1 a b 0
Pooling p 1 1 b c 0 2 2 0 0
NearestUnsampling u 1 1 c d 2
TestInputTypes w 1 1 d out)",
             {"in"},
             {"out"},
             Conv{3, 5, 3}.Weights(),
             mode()};
  const Conv first = {3, 5, 3};
  EXPECT_TRUE(Make(mode(), "Convolution", first.Json(), first.Weights())->reads_planes());
  std::vector<Blob> out;
  for (const bool inplace : {false, true}) {
    net.inplace = inplace;
    ASSERT_EQ(ZEM_OK, RunNet(net, {Noise(1, 3, 6, 6)}, out));
    EXPECT_FALSE(Witness::saw_planes);
  }
  // As an output of the net, d is needed in planes too. The witness then sees them, which shows
  // that the checks above could have failed.
  net.outputs.push_back("d");
  ASSERT_EQ(ZEM_OK, RunNet(net, {Noise(1, 3, 6, 6)}, out));
  EXPECT_TRUE(Witness::saw_planes);
}

// An average of blocks has other bits than one of planes.
TEST_P(Blocked, MakesNoBlocksBetweenPlanesUnlessAnAverageFollows) {
  ZEMLayerRegistry::ShareRegistry()->RegisterLayer(ZEMRUNNINGMODE_C, "TestInputTypes",
                                                   [] { return std::make_shared<Witness>(); });
  for (const bool average : {false, true}) {
    // The pooling type is put in from the flag, 0 for the maximum and 1 for the average. The rest
    // of the net is the same in both runs.
    const Net net = {R"(Input i 0 1 in
Eltwise e 2 1 in in a 1 0
Concat c 2 1 a in b
Bilinearupsampling u 1 1 b d 2
TestInputTypes w 1 1 d e
Pooling p 1 1 e out )" + std::to_string(average) +
                         " 2 2 0 0",
                     {"in"},
                     {"out"},
                     "",
                     mode()};
    std::vector<Blob> out;
    ASSERT_EQ(ZEM_OK, RunNet(net, {Noise(1, 3, 6, 6)}, out));
    // With a maximum at the end the planes go through all layers up to the witness. With an
    // average the layers before it already work in blocks, and the witness finds no valid planes.
    EXPECT_EQ(!average, Witness::saw_planes);
  }
}

TEST_P(StaysInBlocks, AndLeavesSpareLanesZero) {
  for (const int c : GetParam().channels) {
    const auto widths = Widths(c, 5, 7);
    for (const char* type : {"Sigmoid", "Tanh", "HSwish"}) Compare(type, "{}", widths);
    Compare("ReLU", R"({"slope":0.5})", widths);
    Compare("Clip", R"({"min":0.25,"max":20})", widths);
    Compare("NearestUnsampling", R"({"stride":2})", widths);
    Compare("NearestUnsampling", R"({"stride_h":1,"stride_w":3})", widths);
    // One slope for all channels, or one for each.
    for (const int count : {1, c}) {
      Compare("PReLU", R"({"num_slope":)" + std::to_string(count) + "}", widths, Slopes(count));
    }
    for (const std::string type : {"0", "1"}) {
      // The second window has a border as wide as its kernel, so the windows in the corners hold
      // nothing but border. The third has other numbers down than across and unequal borders at
      // its two ends, and the last covers the whole picture.
      for (const char* window : {R"("kernel_size":3,"stride":2,"pad":1,"global_pooling":0)",
                                 R"("kernel_size":2,"stride":1,"pad":2,"global_pooling":0)",
                                 R"("kernel_h":3,"kernel_w":2,"stride_h":1,"stride_w":2,
                                    "pad_h_begin":2,"pad_w_begin":1,"pad_h_end":1,"pad_w_end":0,
                                    "global_pooling":0)",
                                 R"("kernel_size":0,"stride":0,"pad":0,"global_pooling":1)"}) {
        const std::string json = R"({"pooling_type":)" + type + "," + window + "}";
        Compare("Pooling", json, widths);
      }
    }
  }
}

class NC4HW4 : public testing::Test {
 protected:
  static constexpr ZEMRunningMode_ kMode = ZEMRUNNINGMODE_AVX_NC4HW4;

  void SetUp() override {
    if (!UseBlocks(ZEM_FP32_NC4HW4)) GTEST_SKIP() << "the processor lacks the instructions";
  }
  // Unlike the function of the same name in Blocked, this takes a single set of inputs and never
  // replaces one, so a caller has to pass one image for kernel 1.
  static void Compare(const std::string& type, const std::string& json, const std::vector<Blob>& in,
                      const std::string& weights = "") {
    SCOPED_TRACE(type + json);
    const Blob expected = Forward(*Make(ZEMRUNNINGMODE_C, type, json, weights), in);
    const auto layer = Make(kMode, type, json, weights);
    ExpectClose(expected, Forward(*layer, in, 4));
    if (layer->reads_planes()) ExpectClose(expected, Forward(*layer, in));
  }
};

TEST_F(NC4HW4, RefusesWhatItsLayersDoNotTake) {
  const Blob in = Noise(1, 6, 4, 4);
  const auto conv = [](const Conv& conv, const Blob& in) {
    return LayerCase{"Convolution", "", {in}, {}, conv.Weights(), conv.Json()};
  };
  // Kernel 1 is refused with a stride of 2, with a border and with two images. Then 8 outputs or 8
  // inputs don't divide into 3 groups, and 5 slopes don't fit 6 channels. One Eltwise case is
  // accepted: two inputs of unequal width go to the plain implementation, which the log tells.
  const struct {
    LayerCase row;
    ZEMErrorCode_ code;
    const char* line;
  } cases[] = {
      {conv({6, 5, 1, 2}, in), ZEM_NOT_SUPPORTED, "Prepare failed, ret:3"},
      {conv({6, 5, 1, 1, 1}, in), ZEM_NOT_SUPPORTED, "Prepare failed, ret:3"},
      {conv({6, 5, 1}, Noise(2, 6, 4, 4)), ZEM_NOT_SUPPORTED, "Prepare failed, ret:3"},
      {conv({6, 8, 3, 1, 1, 3}, in), ZEM_FAILED, ""},
      {conv({8, 6, 3, 1, 1, 3}, Noise(1, 8, 4, 4)), ZEM_FAILED, ""},
      {{"Eltwise", "1 0", {in, in, Noise(1, 6, 4, 1)}, {}}, ZEM_NOT_SUPPORTED, "tensor[2]:[6,4,1]"},
      {{"Eltwise", "1 0", {in, Noise(1, 9, 4, 4)}, {}}, ZEM_NOT_SUPPORTED, "[9,4,4] != [6,4,4]"},
      {{"Eltwise", "1 2 1 1", {in, in, in}, {}}, ZEM_NOT_SUPPORTED, "only 2 coefficients"},
      {{"Eltwise", "1 0", {in, Noise(1, 6, 4, 1)}, {}}, ZEM_OK, "trans to C implement"},
      {{"PReLU", "5", {in}, {}, Slopes(5)}, ZEM_FAILED, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.row.type + " " + c.row.params + c.row.json);
    // Made anew for each case, so that a line logged by an earlier one can't satisfy the check.
    const LogLines log;
    EXPECT_EQ(c.code, TryLayer(c.row, kMode));
    EXPECT_TRUE(log.Has(c.line));
  }
}

TEST_F(NC4HW4, FoldsFurtherInputsIntoTheOutput) {
  const std::vector<Blob> in = {Noise(2, 5, 3, 7), Noise(2, 5, 3, 7, 2), Noise(2, 5, 3, 7, 3)};
  // The weighted sum has a coefficient for each of the three inputs. With only two coefficients
  // the layer refuses three inputs, as the test above shows.
  for (const char* json : {R"({"op_type":0})", R"({"op_type":2})",
                           R"({"op_type":1,"num_coeffs":3,"num_coeffs_param":[2,-1,3]})"}) {
    Compare("Eltwise", json, in);
  }
}

TEST_F(NC4HW4, ComputesWithAndWithoutFusedProducts) {
  WithEachVectorType([](const char* name) {
    SCOPED_TRACE(name);
    for (const Conv& conv :
         {Conv{9, 6, 3, 1, 1}, Conv{9, 6, 5, 1, 0}, Conv{4, 6, 3, 3, 2}, Conv{4, 6, 1},
          Conv{21, 9, 3, 2, 1, 3}, Conv{6, 6, 3, 1, 0, 6}, Conv{6, 6, 3, 1, 2, 6},
          Conv{6, 6, 1, 2, 1, 6}, Conv{1, 1, 1, 2}, Conv{6, 6, 3, 2, 0, 6}, Conv{6, 6, 3, 2, 3, 6},
          Conv{6, 6, 5, 1, 2, 6}, Conv{6, 6, 3, 3, 7, 6, 2}}) {
      Compare("Convolution", conv.Json(), {Noise(1, conv.inputs, 19, 27)}, conv.Weights());
    }
    Compare("Softmax", "{}", {Noise(2, 6, 9, 15)});
  });
}

// A last single pixel or tile is summed in another order, and must be the same one in any bands.
TEST_F(NC4HW4, GivesTheSameBitsOnAnyThreads) {
  const Context one(1), three(3), eight(8);
  for (const Conv& conv :
       {Conv{16, 16, 1}, Conv{16, 16, 3, 2, 1}, Conv{16, 16, 3, 1, 1}, Conv{16, 16, 3, 1, 1, 16}}) {
    for (const int height : {27, 41}) {
      // Height and width are both odd, 27 by 123 and 41 by 137, so the number of pixels is odd too
      // and pixels taken in even groups leave a remainder.
      const std::vector<Blob> in = {Noise(1, 16, height, height + 96)};
      const Net net = NetOf({"Convolution", "", in, {}, conv.Weights(), conv.Json()}, kMode);
      std::vector<Blob> alone, shared;
      ASSERT_EQ(ZEM_OK, Engine(one, net, in).Run(in, alone));
      for (const Context* ctx : {&three, &eight}) {
        ASSERT_EQ(ZEM_OK, Engine(*ctx, net, in).Run(in, shared));
        EXPECT_EQ(alone[0].values, shared[0].values) << conv.Json();
      }
    }
  }
}

TEST(NC8x, PadsAStreamAsThePlainLayerDoes) {
  if (!UseBlocks(ZEM_FP32_NC8X)) GTEST_SKIP() << "the processor lacks the instructions";
  for (const char* begins :
       {R"("PadOnHBegin":2,"PadOnWBegin":0)", R"("PadOnHBegin":0,"PadOnWBegin":3)"}) {
    const std::string json = R"({"PadOnNBegin":0,"PadOnCBegin":0,"PadOnNEnd":0,"PadOnCEnd":0,
        "PadOnHEnd":1,"PadOnWEnd":2,"ConstantValue":0,"CacheMode":1,)" +
                             std::string(begins) + "}";
    // Both layers live through all four pieces, since with CacheMode 1 the result may depend on
    // the pieces before. They have to see the same pieces in the same order.
    const auto plain = Make(ZEMRUNNINGMODE_C, "Pad", json);
    const auto layer = Make(ZEMRUNNINGMODE_FMA_NC8HWC8_FP32, "Pad", json);
    for (int piece = 0; piece < 4; ++piece) {
      const std::vector<Blob> in = {Noise(2, 13, 3, 2, piece)};
      ExpectBlob(Forward(*plain, in), Forward(*layer, in, 8), 0);
      // Only after the third piece are both caches cleared, so the fourth has to come out as the
      // start of a new stream, in both layers alike.
      if (piece != 2) continue;
      plain->ClearCalcCache();
      layer->ClearCalcCache();
    }
  }
}

TEST(NC8x, GathersStridedPixelsAndRefusesGroupsThatDoNotDivide) {
  if (!UseBlocks(ZEM_FP32_NC8X)) GTEST_SKIP() << "the processor lacks the instructions";
  constexpr ZEMRunningMode_ kMode = ZEMRUNNINGMODE_FMA_NC8HWC8_FP32;
  for (const Conv& conv : {Conv{13, 9, 1, 2}, Conv{16, 32, 1, 3, 0, 2}, Conv{5, 9, 1, 1, 2}}) {
    const std::vector<Blob> in = {Noise(2, conv.inputs, 5, 14)};
    ExpectClose(Forward(*Make(ZEMRUNNINGMODE_C, "Convolution", conv.Json(), conv.Weights()), in),
                Forward(*Make(kMode, "Convolution", conv.Json(), conv.Weights()), in, 8));
  }
  // Neither 8 inputs nor 8 outputs can be split into 3 groups. This mode answers with
  // ZEM_NO_KERNEL, where NC4HW4 gives ZEM_FAILED.
  for (const Conv& conv : {Conv{8, 6, 3, 1, 1, 3}, Conv{6, 8, 3, 1, 1, 3}}) {
    const LogLines log;
    const Blob in = Noise(1, conv.inputs, 4, 4);
    EXPECT_EQ(ZEM_NO_KERNEL,
              TryLayer({"Convolution", "", {in}, {}, conv.Weights(), conv.Json()}, kMode));
    EXPECT_TRUE(log.Has("zem_conv2d_nc8x_fma Not Imp:layer"));
  }
}

class NC16x : public testing::Test {
 protected:
  static constexpr ZEMRunningMode_ kMode = ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32;

  void SetUp() override {
    if (!UseBlocks(ZEM_FP32_NC16X)) GTEST_SKIP() << "the processor lacks AVX-512F";
  }
};

// The short row has its border copied, the long one goes to the border kernels.
TEST_F(NC16x, SumsAStridedLayerInTheFixedOrder) {
  const Conv conv = {37, 100, 3, 2, 1};
  // The same numbers that conv.Weights(5) puts into the stream: first the weights, then 100 bias
  // values, so the bias of output o is at count() + o.
  const std::vector<float> weights = Noise(1, 1, 1, conv.count() + 100, 5).values;
  const auto layer = Make(kMode, "Convolution", conv.Json(), conv.Weights(5));
  for (const int width : {9, 41}) {
    const Blob in = Noise(1, 37, 5, width), out = Forward(*layer, {in}, 16);
    std::vector<float> expected;
    for (int i = 0; i < 100 * out.h * out.w; ++i) {
      const int o = i / out.w / out.h;
      float sum = weights[conv.count() + o];
      // Goes through 3 input blocks, 9 taps and 16 lanes in the order in which the kernels add.
      // Step 200 is block 1 and lane 8, which is channel 24, and tap 200 / 16 % 9 = 3, the left
      // one in the middle row.
      for (int step = 0; step < 3 * 9 * 16; ++step) {
        const int ch = step / (9 * 16) * 16 + step % 16, tap = step / 16 % 9;
        const int y = i / out.w % out.h * 2 + tap / 3 - 1, x = i % out.w * 2 + tap % 3 - 1;
        // Leaves out the lanes behind channel 36 in the third block and the taps that fall outside
        // the picture. With stride 2 and border 1, tap 0 of output column 0 is at x = -1.
        if (ch >= in.c || y < 0 || y >= in.h || x < 0 || x >= in.w) continue;
        sum =
            std::fma(in.values[(ch * in.h + y) * in.w + x], weights[(o * 37 + ch) * 9 + tap], sum);
      }
      expected.push_back(sum);
    }
    // Exact, so both ways of treating the border have to keep this order of additions.
    EXPECT_EQ(expected, out.values);
  }
}

TEST_F(NC16x, GathersStridedPixels) {
  for (const Conv& conv : {Conv{21, 40, 1, 2}, Conv{32, 64, 1, 3, 0, 2}}) {
    const std::vector<Blob> in = {Noise(2, conv.inputs, 7, 14)};
    ExpectClose(Forward(*Make(ZEMRUNNINGMODE_C, "Convolution", conv.Json(), conv.Weights()), in),
                Forward(*Make(kMode, "Convolution", conv.Json(), conv.Weights()), in, 16));
  }
}

TEST_F(NC16x, ReluTurnsNanAndMinusZeroIntoZeroAndPreluLeavesThem) {
  for (Conv conv : {Conv{2, 2, 1}, Conv{2, 2, 1, 1, 0, 2}}) {
    // All weights are 1 and the bias is -0, because -0 + -0 stays -0, while a bias of +0 would
    // turn the sum into +0 and hide the case. The first pixel is NaN in both channels, the second
    // -0.
    const std::string weights =
        Word(0) + Floats(std::vector<float>(conv.count(), 1)) + Floats({-0.0f, -0.0f});
    const std::vector<Blob> in = {{1, 2, 1, 2, {NAN, -0.0f, NAN, -0.0f}}};
    conv.more = R"(,"activation_type":"ReLU")";
    for (const float value :
         Forward(*Make(kMode, "ConvActivation", conv.Json(), weights), in, 16).values) {
      // -0 == 0 is true, so the sign has to be checked separately.
      EXPECT_TRUE(value == 0 && !std::signbit(value)) << value;
    }
    conv.more = R"(,"activation_type":"PReLU","num_slope":1)";
    const Blob out =
        Forward(*Make(kMode, "ConvActivation", conv.Json(), weights + Floats({-2})), in, 16);
    EXPECT_TRUE(std::isnan(out.values[0]));
    EXPECT_TRUE(out.values[1] == 0 && std::signbit(out.values[1]));
  }
}

TEST_F(NC16x, MaximumGivesTheSecondInputForNanAndEqualZeros) {
  // This is the rule of the x86 maximum instructions: they return the second operand if either one
  // is NaN or if both are zeros. Swapping the operands in the kernel would change all three
  // results.
  const Blob out = Forward(*Make(kMode, "Eltwise", R"({"op_type":2})"),
                           {{1, 1, 1, 3, {NAN, 1, 0}}, {1, 1, 1, 3, {-5, NAN, -0.0f}}}, 16);
  EXPECT_EQ(-5, out.values[0]);
  EXPECT_TRUE(std::isnan(out.values[1]));
  EXPECT_TRUE(std::signbit(out.values[2]));
}

TEST_F(NC16x, SoftmaxTakesLargeNumbers) {
  const Blob out = Forward(*Make(kMode, "Softmax", "{}"), {{1, 2, 1, 1, {1000, 999}}}, 16);
  // e^1000 is too large for a float. The result depends only on the difference of 1: 1 / (1 +
  // e^-1) = 0.7311.
  ExpectClose({1, 2, 1, 1, {0.7311, 0.2689}}, out);
}

TEST_F(NC16x, RefusesWhatDoesNotFit) {
  // More channels than the weights have, and groups that don't divide.
  for (const auto& [conv, channels] : {std::pair{Conv{16, 16, 3, 1, 1}, 32},
                                       {Conv{8, 6, 3, 1, 1, 3}, 8},
                                       {Conv{6, 8, 3, 1, 1, 3}, 6}}) {
    EXPECT_EQ(
        ZEM_FAILED,
        TryLayer({"Convolution", "", {Noise(1, channels, 4, 4)}, {}, conv.Weights(), conv.Json()},
                 kMode));
  }
  const Blob image = Noise(2, 5, 3, 3);
  // Two images can't be joined with one along the channels.
  EXPECT_EQ(ZEM_FAILED, TryLayer({"Concat", "", {image, Noise(1, 5, 3, 3)}, {}}, kMode));
  // Three inputs are refused here, while NC4HW4 folds the third into the output.
  EXPECT_EQ(ZEM_NOT_SUPPORTED, TryLayer({"Eltwise", "1 0", {image, image, image}, {}}, kMode));

  const Resource resource;
  const LogLines log;
  ZEMLayer::Tensors inputs = {TensorOf(resource, image)}, outputs = {std::make_shared<ZEMTensor>()};
  // The layer is used straight from its constructor, without parameters or weights, and has to
  // return an error and log it.
  EXPECT_EQ(ZEM_NO_KERNEL,
            zem_conv2d_nc16x_fp32_avx512().Forward(resource.rt(), false, inputs, outputs));
  EXPECT_TRUE(log.Has("zem_conv2d_nc16x_fp32_avx512 Not Imp:"));
}

// Names the instances by the number of their mode instead of their position, so a test keeps its
// name if the list below changes.
const auto kModeName = [](const auto& info) { return std::to_string(info.param.mode); };

// The mode with 16 lanes brings its own channel counts, which add 16 and 17 to try a full block
// and one channel more.
INSTANTIATE_TEST_SUITE_P(Modes, Blocked,
                         testing::Values(BlockedMode{ZEMRUNNINGMODE_AVX_NC4HW4, 4},
                                         BlockedMode{ZEMRUNNINGMODE_FMA_NC8HWC8_FP32, 8},
                                         BlockedMode{ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32,
                                                     16,
                                                     {1, 3, 5, 8, 13, 16, 17, 40, 100}}),
                         kModeName);
INSTANTIATE_TEST_SUITE_P(Modes, StaysInBlocks,
                         testing::Values(BlockedMode{ZEMRUNNINGMODE_AVX_NC4HW4, 4},
                                         BlockedMode{ZEMRUNNINGMODE_FMA_NC8HWC8_FP32, 8},
                                         BlockedMode{ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32, 16}),
                         kModeName);

}  // namespace
}  // namespace zem::test
