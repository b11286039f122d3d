// The device's layers that move, combine, sample, pool and multiply, one at a time.

#include <gtest/gtest.h>
#include <json/json.h>

#include <cmath>
#include <iterator>
#include <sstream>

#include "d3d/zd3d/SoftmaxD3D.h"
#include "d3d/zemlayer_d3d.h"
#include "platform/half.h"
#include "tests/device_support.h"
#include "tests/resource_support.h"
#include "tests/test_support.h"
#include "zem/net/zemlayerreg.h"
#include "zem/net/zemnet.h"

namespace zem::test {
namespace {

constexpr ZEMRunningMode_ kFloats = ZEMRUNNINGMODE_D3D_TEX3D_FP32;
constexpr ZEMRunningMode_ kHalves = ZEMRUNNINGMODE_D3D_TEX3D_FP16;

// Values that halves hold too.
Blob Picture(int c, int h, int w, uint32_t seed = 1) {
  // Rounds in place, source and target being one array. Loading such values as halves loses
  // nothing, so a difference in a result comes from the layer's own arithmetic.
  Blob blob = Noise(1, c, h, w, seed);
  CutToHalfPrecision(blob.values.data(), blob.values.data(), blob.values.size());
  return blob;
}

// A layer outside an engine, so that tests see where its output lies.
class Single {
 public:
  // Goes through the steps of loading by hand: create the layer from the registry, give it its
  // net, read parameters, read weights, push them to the device. The registry has to be filled
  // first, and the net needs its context before the layer gets it.
  Single(const Device& device, ZEMRunningMode_ mode, const LayerCase& row, int training_tool = 0)
      : rt_(device.rt), type_(DeviceDataType(mode)) {
    InitLayerMap();
    net_->set_ctx(static_cast<ZEMContextInterface*>(device.ctx.handle()));
    net_->set_training_tool(training_tool);
    layer = ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(mode).at(row.type)();
    layer->set_layer_type(row.type);
    layer->set_net(net_);
    // JSON wins over plain parameters when a row has both. Layers without weights read an empty
    // stream.
    std::istringstream text(row.json.empty() ? row.params : row.json), weights(row.weights);
    if (row.json.empty()) {
      std::list<std::string> tokens{std::istream_iterator<std::string>(text), {}};
      EXPECT_EQ(ZEM_OK, layer->LoadParam(tokens, true));
    } else {
      Json::Value json;
      // The row holds just the inner object; LoadParamJson gets it under the key "layer_param".
      text >> json["layer_param"];
      EXPECT_EQ(ZEM_OK, layer->LoadParamJson(json, true));
    }
    EXPECT_EQ(ZEM_OK, layer->LoadBin(weights));
    // The status is left unchecked on purpose of the tests that build a layer while the device
    // refuses buffers and then look at what Forward answers.
    layer->SyncParamToDev();
  }

  // Inputs are new tensors on each call, but outputs stays, so a layer that runs again meets the
  // output of its last run, often of another size.
  ZEMErrorCode_ Forward(const std::vector<Blob>& blobs) {
    ZEMLayer::Tensors inputs;
    for (const Blob& blob : blobs) {
      inputs.push_back(MakeTensor(blob.n, blob.c, blob.h, blob.w));
      inputs.back()->SyncFromCustomBuff(rt_, ZEM_FP32, ZEM_FP32,
                                        const_cast<float*>(blob.values.data()));
    }
    return layer->Forward(rt_, false, inputs, outputs);
  }

  // Tells whether the first output lies in this mode's own data type. It is false when the
  // processor did the work, and means something only after Forward.
  bool on_device() const { return outputs[0]->IsDataTypeValid(type_); }

  // Also checks the lanes that no channel uses, which Output can't show because it copies real
  // channels only. With 6 channels there are two slices; in the last one, lanes 0 and 1 hold
  // channels 4 and 5, and lanes 2 and 3 must be zero.
  Blob Run(const std::vector<Blob>& inputs) {
    EXPECT_EQ(ZEM_OK, Forward(inputs));
    ZEMTensor& output = *outputs[0];
    if (on_device()) {
      const DeviceView& view = TextureToRead(output, type_)->texture()->view();
      std::vector<float> spare(view.row_floats());
      for (int y = 0; y < view.height; ++y) {
        const float* row = view.Read(y, view.depth - 1, spare.size(), spare.data());
        for (size_t i = 0; i < spare.size(); ++i) {
          if (4 * (view.depth - 1) + int(i % 4) < output.c() || row[i] == 0) continue;
          ADD_FAILURE() << "a spare lane holds " << row[i];
          // One failure is enough; going on could report every pixel. The empty blob then fails
          // the caller's comparison too.
          return {};
        }
      }
    }
    return Output(0);
  }

  Blob Output(int index) {
    ZEMTensor& output = *outputs[index];
    // Noise fills the blob beforehand, so values that the copy fails to write don't pass for
    // zeros.
    Blob blob = Noise(output.n(), output.c(), output.h(), output.w());
    EXPECT_EQ(ZEM_OK, output.SyncToCustomBuff(rt_, ZEM_FP32, blob.values.data()));
    return blob;
  }

  std::shared_ptr<ZEMLayer> layer;
  ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};

 private:
  std::shared_ptr<ZEMRTResourceD3D> rt_;
  ZEMDataType_ type_;
  std::shared_ptr<ZEMNet> net_ = std::make_shared<ZEMNet>();
};

// Floats and halves against mode 0; three threads, and the road without AVX2, against one thread.
class DeviceForms : public testing::Test {
 protected:
  using Inputs = std::vector<Blob>;

  // One layer serves all the inputs in turn.
  void Check(const LayerCase& row, const std::vector<Inputs>& requests, int training_tool = 0) {
    // The processor's answers are worked out once and serve both device modes.
    Single plain(one_, ZEMRUNNINGMODE_C, row, training_tool);
    std::vector<Blob> expected;
    for (const Inputs& inputs : requests) {
      // A fatal failure leaves Check alone, not the test that called it.
      ASSERT_EQ(ZEM_OK, plain.Forward(inputs)) << row.type << " " << row.params << row.json;
      expected.push_back(plain.Output(0));
    }
    for (const auto& [mode, tolerance] : {std::pair{kFloats, 1e-5}, {kHalves, 1e-3}}) {
      Single alone(one_, mode, row, training_tool);
      Single shared(three_, mode, row, training_tool);
      for (size_t i = 0; i < requests.size(); ++i) {
        const Blob& first = requests[i][0];
        SCOPED_TRACE(testing::Message()
                     << row.type << " " << row.params << row.json << " on " << first.c << "x"
                     << first.h << "x" << first.w << ", mode " << mode);
        EXPECT_EQ(ZEM_OK, alone.Forward(requests[i]));
        // Without this, a layer that quietly fell back to the processor would be compared with
        // itself and pass.
        EXPECT_TRUE(alone.on_device());
        const Blob result = alone.Output(0);
        ExpectBlob(expected[i], result, tolerance);
        // Threads only divide the work, so their result must equal that of one thread exactly.
        ExpectBlob(result, shared.Run(requests[i]), 0);
        const RuledOut no_avx({ZEMRUNNINGMODE_AVX});
        // Compared with the processor within the tolerance and not with result, as the other road
        // may round differently. The guard ends with each turn, so the next request starts with
        // AVX allowed again.
        ExpectBlob(expected[i], alone.Run(requests[i]), tolerance);
      }
    }
  }

  // make(c, h, w) for sizes around those of a slice and of a vector; threads share the last.
  template <typename Make>
  static std::vector<Inputs> Sizes(Make make) {
    // A slice holds four channels: 3 leave a lane spare, 4 fill it, 6 spill into a second, and 33
    // make nine slices with a single channel in the last. Widths of 7, 50 and 70 leave a remainder
    // after whole vectors of four or eight.
    return {make(1, 1, 1), make(3, 5, 7),  make(4, 1, 1),   make(1, 13, 50),
            make(6, 5, 7), make(33, 1, 1), make(33, 13, 70)};
  }
  static std::vector<Inputs> Sizes() {
    return Sizes([](int c, int h, int w) { return Inputs{Picture(c, h, w)}; });
  }

  const Device one_{1};
  const Device three_{3};
};

TEST_F(DeviceForms, JoinAndFetchChannels) {
  for (const std::vector<int>& further : {std::vector{5}, {1, 3}, {3, 5, 2}}) {
    Check({"Concat", "", {}, {}}, Sizes([&](int c, int h, int w) {
            Inputs inputs = {Picture(c, h, w)};
            // The seed grows with the number of inputs, so no two hold the same noise and a
            // swapped pair would show. Most joins start inside a slice: after 33 channels the next
            // input begins at lane 1 of the ninth slice.
            for (const int more : further) inputs.push_back(Picture(more, h, w, 1 + inputs.size()));
            return inputs;
          }));
  }
  // Five more channels give even the smallest input six, numbered 0 to 5, so that the 5 in the
  // last parameters still names one.
  for (const char* params : {"0 3", "2 3", "4 -1", "5 -1"}) {
    Check({"Fetch", params, {}, {}},
          Sizes([](int c, int h, int w) { return Inputs{Picture(c + 5, h, w)}; }));
  }
}

TEST_F(DeviceForms, PermuteInEveryOrder) {
  // Six true orders of three axes, then two that name an axis more than once. Those are valid
  // requests too, as Check demands that the processor accepts them.
  for (const char* axes :
       {"2 1 0", "1 2 0", "2 0 1", "0 2 1", "0 1 2", "1 0 2", "1 1 0", "2 2 2"}) {
    Check({"Permute", axes, {}, {}},
          {{Picture(1, 1, 1)}, {Picture(6, 5, 7)}, {Picture(9, 13, 70)}});
  }
}

TEST_F(DeviceForms, ShuffleAndReshape) {
  // The number of channels must divide by the layer's factor, which for PixelShuffle is the square
  // of its parameter: 4 for 2 and 9 for 3.
  const auto times = [](int factor) {
    return std::vector<Inputs>{
        {Picture(factor, 1, 1)}, {Picture(3 * factor, 5, 7)}, {Picture(6 * factor, 13, 50)}};
  };
  Check({"Shuffle", "3", {}, {}}, times(3));
  Check({"PixelShuffle", "2", {}, {}}, times(4));
  Check({"PixelShuffle", "3", {}, {}}, times(9));
  // Slices of the output that are smaller than the input's, larger, and out of step with them.
  for (const char* sizes : {"3 1 -1", "1 -1 3", "-1 3 1"}) {
    Check({"Reshape", sizes, {}, {}},
          {{Picture(3, 1, 1)}, {Picture(33, 5, 7)}, {Picture(6, 13, 50)}});
  }
  // The input has 66 * 13 * 50 = 42900 values, and -1 stands for what remains: 42900 / 78 = 550,
  // 42900 / 3900 = 11 and 42900 / 1430 = 30.
  for (const char* sizes : {"26 3 -1", "100 39 -1", "55 26 -1"}) {
    Check({"Reshape", sizes, {}, {}}, {{Picture(66, 13, 50)}});
  }
}

TEST_F(DeviceForms, RefuseOutputsThatNoTextureHolds) {
  // The 6 * 13 * 50 = 3900 values in one row exceed the 2048 that Direct3D 11 allows a side of a
  // 3D texture. The second shape keeps the count, 2 * 50 * 13 * 3, but asks for a batch of two.
  const Blob x = Picture(6, 13, 50);
  for (const char* json :
       {R"({"w": -1, "h": 1, "c": 1})", R"({"n": 2, "w": 50, "h": 13, "c": 3})"}) {
    EXPECT_EQ(ZEM_FAILED, Single(one_, kFloats, {"Reshape", "", {}, {}, "", json}).Forward({x}));
  }
}

TEST_F(DeviceForms, CombineWithAndWithoutBroadcast) {
  const Blob x = Picture(33, 13, 70);
  const Blob y = Picture(6, 5, 7, 2);
  // Beside equal sizes there is one value for each channel, one plane for all channels, with the
  // smaller input first, and a single value for everything. In the pair of 6x1x7 and 1x5x1 neither
  // input has the full size, and the result is 6x5x7.
  const std::vector<Inputs> requests = {
      {y, Picture(6, 5, 7)},      {x, Picture(33, 1, 1, 2)},
      {Picture(1, 13, 70, 2), x}, {Picture(6, 1, 7), Picture(1, 5, 1, 2)},
      {y, Picture(1, 1, 1)},      {y, Picture(6, 5, 7), Picture(6, 5, 7, 3)}};
  for (const char* params : {"0 0", "1 0", "1 3 0.5 -2 3", "2 0"}) {
    Check({"Eltwise", params, {}, {}}, requests);
  }
}

TEST_F(DeviceForms, CombineThreeInputsOfAnySizes) {
  // Widths of 1, 2 and 3 meet here. The input of two columns repeats its last one, so the first
  // channel gets 1 + 10 + 100 = 111, then 1 + 20 + 100 = 121 twice.
  Single sum(one_, kFloats, {"Eltwise", "1 0", {}, {}});
  ExpectBlob(
      {1, 5, 1, 3, {111, 121, 121, 112, 122, 122, 113, 123, 123, 114, 124, 124, 115, 125, 125}},
      sum.Run(
          {{1, 5, 1, 1, {1, 2, 3, 4, 5}}, {1, 1, 1, 2, {10, 20}}, {1, 1, 1, 3, {100, 100, 100}}}));
}

TEST_F(DeviceForms, SampleBetweenPixels) {
  const auto grid = [](int h, int w) {
    Blob places = Picture(2, h, w, 2);
    for (float& place : places.values) place *= 2;  // many lie outside
    return places;
  };
  std::vector<Inputs> requests = Sizes([&](int c, int h, int w) {
    return Inputs{Picture(c, h, w), grid(h, w)};
  });
  // Everywhere else the places have the picture's size; here 3 by 600 pixels are sampled at 2 by
  // 300 places.
  requests.push_back({Picture(5, 3, 600), grid(2, 300)});
  // A NaN and an infinity among the pixels and a NaN among the places: the device has to treat
  // them as the processor does.
  requests.push_back({{1, 1, 2, 2, {1, NAN, INFINITY, 4}},
                      {1, 2, 2, 2, {-0.5, 0.5, -0.5, NAN, -0.5, 0.5, 0.5, 0}}});
  Check({"GridSampler", "", {}, {}}, requests);
}

TEST_F(DeviceForms, PoolAnyWindow) {
  // Kernel and stride, across and down; the pads above, left, below and right.
  const std::array<int, 8> windows[] = {{2, 2, 2, 2, 0, 0, 0, 0}, {3, 3, 1, 1, 1, 1, 1, 1},
                                        {3, 3, 2, 2, 1, 0, 0, 1}, {5, 4, 3, 1, 0, 2, 1, 0},
                                        {6, 5, 1, 3, 0, 0, 0, 0}, {1, 2, 4, 5, 0, 0, 0, 0}};
  // Keys and window values pair up by index, so both orders must change together. The fourth
  // window reads as 5 wide and 4 high, stepping 3 across and 1 down, with two columns added on the
  // left and one row below.
  const char* keys[] = {"kernel_w",    "kernel_h",    "stride_w",  "stride_h",
                        "pad_h_begin", "pad_w_begin", "pad_h_end", "pad_w_end"};
  for (const auto& window : windows) {
    for (const std::string type : {"0", "1"}) {
      // The object stays open here; the closing brace is added where Check is called.
      std::string json = R"({"global_pooling": 0, "pooling_type": )" + type;
      for (int i = 0; i < 8; ++i) {
        json += std::string(", \"") + keys[i] + "\": " + std::to_string(window[i]);
      }
      // Rounding changes the size where windows don't fit evenly: a width of 7 with kernel 2 and
      // stride 2 gives 3 columns rounded down and 4 rounded up, the last window reaching past the
      // edge.
      for (const int training_tool : {0, 3}) {  // 3 rounds up
        Check({"Pooling", "", {}, {}, "", json + "}"}, {{Picture(3, 5, 7)}, {Picture(33, 13, 70)}},
              training_tool);
      }
    }
  }
}

TEST_F(DeviceForms, PoolWholePlanes) {
  std::vector<Inputs> requests = Sizes();
  requests.push_back({Picture(2, 95, 97)});    // more than one sum for each run
  requests.push_back({Picture(5, 270, 230)});  // a thread for each slice
  // Halves end at 65504, and these add up to -74000. The mean, about -24667, fits again, so the
  // sum has to be kept in something wider.
  requests.push_back({{1, 1, 1, 3, {-20000, -30000, -24000}}});
  Check({"Pooling", "0 0 0 0 1", {}, {}}, requests);
  Check({"Pooling", "1 0 0 0 1", {}, {}}, requests);
  Check({"ReduceMean", "", {}, {}}, requests);
}

TEST_F(DeviceForms, MultiplyAllRowsOfAllChannels) {
  // A matrix of 50 * 37 and then 37 biases, 1887 floats in all.
  const std::string weights = Floats(Picture(1, 1, 50 * 37 + 37, 2).values);
  // Each row of 50 is multiplied on its own: 1 row, 6 * 3 = 18 rows and 33 * 40 = 1320 rows.
  const std::vector<Inputs> requests = {
      {Picture(1, 1, 50)}, {Picture(6, 3, 50)}, {Picture(33, 40, 50)}};
  Check({"Linear", "50 37", {}, {}, weights}, requests);
  // Without biases the layer needs only the first 1850 floats of the same weights.
  Check(
      {"Linear", "", {}, {}, weights, R"({"num_input": 50, "num_output": 37, "has_bias": false})"},
      {requests[1]});
}

TEST_F(DeviceForms, ApplyFormulasOnEveryRoad) {
  for (const char* type : {"Sigmoid", "HSigmoid", "HSwish"}) Check({type, "", {}, {}}, Sizes());
  // The target size is fixed, so this shrinks the larger pictures and stretches the single pixel.
  Check({"Bilinearupsampling2Size", "9 4", {}, {}}, Sizes());
  // 4 to the power of 1.5 is 8, while -4, which has no real power of that kind, comes back
  // unchanged. The numbers are written out here, not taken from the processor.
  ExpectBlob({1, 1, 1, 2, {-4, 8}},
             Single(one_, kFloats, {"Power", "1.5 1 0", {}, {}}).Run({{1, 1, 1, 2, {-4, 4}}}));
}

TEST_F(DeviceForms, TakeTheSoftmaxOfChannels) {
  std::vector<Inputs> requests = Sizes();
  // The first pixel has -200, -201 and -202, whose exponentials vanish in floats, and a spare zero
  // counted among them would outweigh all three. The second has 1000, whose exponential overflows.
  // Both come out right only if the largest real channel is subtracted first.
  requests.push_back({{1, 3, 1, 2, {-200, 1000, -201, 0, -202, -1000}}});  // spare lanes are above
  Check({"Softmax", "0 0 0", {}, {}}, requests);
}

TEST_F(DeviceForms, LeaveToTheProcessorWhatTheyHaveNoProgramFor) {
  const Blob x = Picture(4, 2, 3);
  // These are the neighbours of what runs on the device above: Concat there takes two to four
  // inputs and Eltwise two or three, so one, five and four fall outside. The others differ by an
  // option in their JSON.
  const LayerCase rows[] = {
      {"Concat", "", {x}, {}},
      {"Concat", "", {x, x, x, x, x}, {}},
      {"Concat", "", {x, x}, {}, "", R"({"axis": 2})"},
      {"Concat",
       "",
       {x, x},
       {},
       Floats({1, 2, 3, 4, 5, 6}),
       R"({"concat_mode": 1, "constant_size": 6})"},
      {"Eltwise", "1 0", {x, x, x, x}, {}},
      {"PixelShuffle", "", {x}, {}, "", R"({"group": 2, "platform": "cpu"})"},
      {"ReduceMean", "", {x}, {}, "", R"({"axes": [2]})"},
  };
  for (const LayerCase& row : rows) {
    SCOPED_TRACE(row.type + row.json);
    Single layer(one_, kFloats, row);
    ExpectBlob(Single(one_, ZEMRUNNINGMODE_C, row).Run(row.inputs), layer.Run(row.inputs));
    // The layer was made for a device mode, so only its output tells who did the work.
    EXPECT_FALSE(layer.on_device());
  }
}

TEST_F(DeviceForms, GetZerosOverWhatTheyHeld) {
  Single fetch(one_, kHalves, {"Fetch", "1 1", {}, {}});
  ExpectBlob({1, 1, 1, 2, {3, 4}}, fetch.Run({{1, 2, 1, 2, {1, 2, 3, 4}}}));
  ZEMTensor& held = *fetch.outputs[0];
  // The texture holds the valid copy at this point. If zeros went elsewhere, the read below would
  // still give 3 and 4.
  EXPECT_EQ(ZEM_OK, held.FillWithZeros(held, 9));
  ExpectBlob({1, 1, 1, 2, {0, 0}}, fetch.Output(0));
}

TEST_F(DeviceForms, AnswerWhatTheDeviceRefusesAndTryAgain) {
  const Blob x = Picture(4, 2, 2);
  const struct {
    LayerCase row;
    const char* call;
    const char* line;
  } cases[] = {
      {{"Concat", "", {x, x}, {}}, "CreateBuffer", "CreateBuffer.fail"},
      {{"Eltwise", "1 0", {x, x}, {}}, "CreateComputeShader", "load eltwise shader failed"},
      {{"Eltwise", "1 0", {x, x}, {}}, "CreateBuffer", "CreateBuffer.fail"},
      {{"Shuffle", "2", {x}, {}}, "CreateBuffer", "CreateConstantBuffer.fail"},
      {{"Pooling", "0 2 2 0 0", {x}, {}}, "CreateComputeShader", "load shader failed"},
      {{"ReduceMean", "", {x}, {}}, "CreateComputeShader", "load mean shader failed"},
      {{"Softmax", "0 0 0", {x}, {}}, "Map", "[D3D] Softmax Execute failed"},
  };
  for (const auto& [row, call, line] : cases) {
    // Made before the device starts to refuse, so the failure falls into Forward and not into
    // loading.
    Single layer(one_, kFloats, row);
    const LogLines log;
    {
      const FailingCall failing(call);
      EXPECT_EQ(ZEM_FAILED, layer.Forward(row.inputs)) << line;
    }
    EXPECT_TRUE(log.Has(line)) << line;
    // The same layer runs again with the device willing, so a failed attempt must leave nothing
    // half made that a later one would take for ready.
    ExpectBlob(Single(one_, ZEMRUNNINGMODE_C, row).Run(row.inputs), layer.Run(row.inputs));
  }
}

TEST_F(DeviceForms, RefuseToRunAfterAFailedPush) {
  const Blob x = Picture(1, 1, 2);
  const std::pair<LayerCase, const char*> cases[] = {
      {{"Linear", "2 1", {x}, {}, Floats({1, 2, 3})}, "CreateBuffer.with.data.failed"},
      {{"Softmax", "0 0 0", {x}, {}}, "[D3D] _softmaxs map is empty"}};
  for (const auto& [row, line] : cases) {
    const LogLines log;
    // Held in an optional so that it can end before the scope does: the constructor's push fails,
    // and all that follows meets a working device.
    std::optional<FailingCall> failing("CreateBuffer");
    Single layer(one_, kFloats, row);
    failing.reset();
    // The device works again, but the layer has nothing on it to run with and must say so until
    // the push is repeated.
    EXPECT_EQ(ZEM_FAILED, layer.Forward({x}));
    EXPECT_TRUE(log.Has(line)) << line;
    EXPECT_EQ(ZEM_OK, layer.layer->SyncParamToDev());
    EXPECT_EQ(ZEM_OK, layer.Forward({x}));
  }
}

TEST_F(DeviceForms, HaveNoSoftmaxKernelAfterAFailedCreate) {
  ZEMRTResourceD3D& rt = *one_.rt;
  // Source and target with six channels, so two slices each. Their contents don't matter, as only
  // the returned status is checked.
  const std::shared_ptr<ZEMTensor> tensors[] = {MakeTensor(1, 6, 2, 3), MakeTensor(1, 6, 2, 3)};
  for (const auto& tensor : tensors) tensor->GenerateData(one_.rt, ZEM_D3D_FP16, false, false);
  zd3d::SoftmaxD3D softmax;
  const auto execute = [&](uint32_t channels) {
    return softmax.Execute(TextureToWrite(*tensors[0], ZEM_D3D_FP16)->GetSRV(),
                           TextureToWrite(*tensors[1], ZEM_D3D_FP16)->GetUAV(), 1, channels, 2, 3);
  };
  const zd3d::SoftmaxParams usual, mixed = {.Fp32Arith = true};
  EXPECT_FALSE(execute(6));
  // The number and the parameters choose the byte code together: 1 with mixed and 0 with usual
  // have one, 2 with usual and 0 with mixed have none.
  EXPECT_FALSE(softmax.Create(rt.device(), rt.immediate_context(), 2, &usual));
  EXPECT_TRUE(softmax.Create(rt.device(), rt.immediate_context(), 1, &mixed));
  EXPECT_TRUE(softmax.Create(rt.device(), rt.immediate_context(), 0, &usual));
  EXPECT_TRUE(execute(6));
  // Nine channels need three slices.
  EXPECT_FALSE(execute(9));  // more than the textures hold
  const LogLines log;
  EXPECT_FALSE(softmax.Create(rt.device(), rt.immediate_context(), 0, &mixed));
  EXPECT_TRUE(log.Has("cannot find the byte code"));
  // The same call worked before the failed Create, so a failure also drops the kernel that was
  // there.
  EXPECT_FALSE(execute(6));
}

}  // namespace
}  // namespace zem::test
