// Layers and whole nets on the device, beyond the rows that run in every mode.

#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <future>
#include <thread>

#include "d3d/layers/zemhswish_d3d.h"
#include "d3d/layers/zemrelu_d3d.h"
#include "tests/device_support.h"
#include "tests/resource_support.h"
#include "tests/test_support.h"
#include "zem/engine/zemcontext_complex.h"
#include "zem/net/zemlayerreg.h"
#include "zem/net/zemnet.h"

namespace zem::test {
namespace {

// The middle layer has no device form.
Net Sandwich(ZEMRunningMode_ mode) {
  // The data has to leave the device for b and to come back for c, so one run crosses between the
  // sides in the middle of the net.
  return {
      "Input i 0 1 in\nBilinearupsampling a 1 1 in a 2 0\nELU b 1 1 a b 1\n"
      "Bilinearupsampling c 1 1 b out 1.5 1",
      {"in"},
      {"out"},
      "",
      mode};
}

// A half has 11 significant bits, so its steps just above 1 are about 0.001 wide. Floats are held
// to far less.
double ToleranceOf(ZEMRunningMode_ mode) {
  return DeviceDataType(mode) == ZEM_D3D_FP16 ? 2e-3 : 1e-5;
}

// Takes the net by value, since it changes the mode and the process to get the reference from the
// plain code in this one. If the run fails without outputs, at() throws instead of reading past
// the end.
Blob Plain(Net net, const Blob& input) {
  net.mode = ZEMRUNNINGMODE_C;
  net.remote = false;
  std::vector<Blob> outputs;
  EXPECT_EQ(ZEM_OK, RunNet(net, {input}, outputs));
  return outputs.at(0);
}

// A failed ASSERT leaves only this helper. The caller goes on with its next line.
void ExpectAsPlain(Engine& engine, const Net& net, const Blob& input) {
  std::vector<Blob> outputs;
  ASSERT_EQ(ZEM_OK, engine.Run({input}, outputs));
  ExpectBlob(Plain(net, input), outputs[0], ToleranceOf(net.mode));
}

TEST(DeviceNets, MoveBetweenBothSidesAndFollowTheSize) {
  for (const ZEMRunningMode_ mode : kDeviceModes) {
    // The context outlives both turns of the inner loop. That is how the second engine finds the
    // net of the first, which was shaped for 9 x 13 and now has to serve 18 x 26.
    const Context ctx = Context::For(mode, 3);
    for (const int factor : {1, 2}) {
      const Blob input = Noise(1, 5, 9 * factor, 13 * factor);
      const LogLines log;
      Engine engine(ctx, Sandwich(mode), {input});
      EXPECT_EQ(factor == 2, log.Has("rNet:"));  // from the pool
      ExpectAsPlain(engine, Sandwich(mode), input);
    }
  }
}

TEST(DeviceNets, RunInAProcessOfTheirOwn) {
  Net net = Sandwich(ZEMRUNNINGMODE_D3D_FP16);
  net.remote = true;
  const Context ctx = Context::For(net.mode);
  const Blob input = Noise(1, 5, 4, 6);
  Engine engine(ctx, net, {input});
  // Plain switches remote off again, so the expected values are made in this process.
  ExpectAsPlain(engine, net, input);
}

TEST(DeviceNets, TakeAndGiveFrames) {
  // The layer computes 1.001 - x on colours from 0 to 1. The extra 0.001 keeps bytes that are cut
  // off from falling one short: 55 becomes 200.255 and so 200, and 0 goes beyond 1 and is held at
  // 255.
  Net net{"Input i 0 1 in\nPower p 1 1 in out 1 -1 1.001", {"in"}, {"out"}};
  net.mode = ZEMRUNNINGMODE_D3D_FP32;
  net.input_type = net.output_type = ZEM_UINT8_NV12;
  const Context ctx = Context::For(net.mode);
  const Engine engine(ctx, net, {Noise(1, 3, 2, 2)});
  // Chroma of 128 means grey, so each luma byte reaches the three colours unchanged.
  std::vector<uint8_t> frame = {0, 55, 155, 255, 128, 128}, negative(6);
  void* in = frame.data();
  void* out = negative.data();
  ASSERT_EQ(ZEM_OK, ZEMModelEngineDoProcess(engine.handle(), &in, &out));
  // Drops the chroma pair. Only the four luma bytes are compared.
  negative.resize(4);
  EXPECT_EQ((std::vector<uint8_t>{255, 200, 100, 0}), negative);
}

// A complex context with the device on the looper's side.
void* DeviceAndProcessor() {
  ZEMInitParam_* params[2];
  // With -1 no particular adapter is asked for.
  ZEMGetInitParam4D3D(2, -1, &params[0]);
  ZEMGetInitParam4CPU(1, &params[1]);
  void* ctx = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMInitializeComplex(params[0], params[1], &ctx));
  return ctx;
}

TEST(DeviceNets, ServeAComplexContextsLooperSide) {
  // Set before the context is made, which needs the software device, and declared ahead of it so
  // that it is still there when the context goes.
  const KVConfig key("enable_software_device", "1");
  const Context ctx(DeviceAndProcessor());
  const Net net = Sandwich(ZEMRUNNINGMODE_D3D_FP16);
  const Blob input = Noise(1, 3, 5, 4);
  EngineParam looper(net, {input});
  // The same net in the processor's mode, for the direct side.
  EngineParam direct(Sandwich(ZEMRUNNINGMODE_C), {input});
  void* handle = nullptr;
  ASSERT_EQ(ZEM_OK,
            ZEMModelEngineComplexCreate(ctx.handle(), looper.get(), direct.get(), true, &handle));
  Engine engine(handle, net);
  ExpectAsPlain(engine, net, input);
  std::vector<Blob> outputs;
  engine.Run({input}, outputs);
  EXPECT_NE(Plain(net, input).values, outputs[0].values);  // halves, so not the processor's side

  // It begins with a frame of its own making, whatever channels the blob has.
  Net frames{"Input i 0 1 in\nPower p 1 1 in out 1 1 0", {"in"}, {"out"}};
  frames.mode = ZEMRUNNINGMODE_D3D_FP32;
  frames.input_type = frames.output_type = ZEM_UINT8_NV12;
  // The blob has no channels and there is no direct side. The creation must succeed all the same,
  // as the size of an NV12 frame follows from height and width.
  EngineParam without_channels(frames, {{1, 0, 600, 800, {}}});
  ASSERT_EQ(ZEM_OK, ZEMModelEngineComplexCreate(ctx.handle(), without_channels.get(), nullptr, true,
                                                &handle));
  Engine(handle, frames);
}

TEST(DeviceNets, TakeOverOnTheirOwnThreadBetweenTwoRequests) {
  const KVConfig key("enable_software_device", "1");
  const Context ctx(DeviceAndProcessor());
  auto* const complex_ctx = static_cast<ZEMContextComplex*>(ctx.handle());
  std::promise<void> first_answered;
  // The shared future keeps the lambda copyable. A plain one could only be moved.
  const auto hold = [answered = first_answered.get_future().share()] {
    // The limit lets the test end with a failure instead of hanging if the first request should
    // need the looper after all.
    answered.wait_for(std::chrono::seconds(60));
    return ZEM_OK;
  };
  // Must not wait for the task, which ends only after set_value below. Whatever the creation hands
  // to the looper now queues up behind it.
  complex_ctx->OnLooper(hold, false);

  const Net net = Sandwich(ZEMRUNNINGMODE_D3D_FP16);
  const Blob input = Noise(1, 5, 39, 70);
  const Blob expected = Plain(net, input);
  EngineParam looper(net, {input});
  EngineParam direct(Sandwich(ZEMRUNNINGMODE_C), {input});
  void* handle = nullptr;
  // With false the call returns although the looper is still held, so the first request comes
  // before the device's side can be ready.
  ASSERT_EQ(ZEM_OK,
            ZEMModelEngineComplexCreate(ctx.handle(), looper.get(), direct.get(), false, &handle));
  Engine engine(handle, net);
  std::vector<Blob> outputs;
  ASSERT_EQ(ZEM_OK, engine.Run({input}, outputs));
  // A tolerance of 0, because the processor's side runs the same plain code as the reference.
  ExpectBlob(expected, outputs[0], 0);
  first_answered.set_value();
  // This one is waited for. Once it is done, the work queued before it is done too, and the next
  // request can be held to the device's answer.
  complex_ctx->OnLooper([] { return ZEM_OK; }, true);  // behind the start of the engine's side
  ASSERT_EQ(ZEM_OK, engine.Run({input}, outputs));
  ExpectBlob(expected, outputs[0], ToleranceOf(net.mode));
  EXPECT_NE(expected.values, outputs[0].values);  // halves, so not the processor's side
}

TEST(DeviceNets, ServeASchedulersThreadsSideBySide) {
  const KVConfig key("enable_software_device", "1");
  ZEMInitParam_* params[2];
  // Two sets of parameters, one for each worker of the scheduler.
  for (ZEMInitParam_*& param : params) ZEMGetInitParam4D3D(2, -1, &param);
  void* handle = nullptr;
  ASSERT_EQ(ZEM_OK, ZEMInitializeWithScheduler(params, 2, &handle));
  const Context ctx(handle);
  const Net alone = Sandwich(ZEMRUNNINGMODE_D3D_FP16);
  // The layer of thread_contexts_test.cpp, which comes back when both workers are in it.
  Net net = alone;
  // Adds a second branch with its own input and output, which leaves the result of the first
  // branch as it was. Since the pair layer waits for both workers, requests can't pass one after
  // the other on a single worker.
  net.text += "\nInput j 0 1 gate\nTestPair p 1 1 gate met";
  net.inputs.push_back("gate");
  net.outputs.push_back("met");
  const Blob gate = {1, 1, 1, 3, {0, 0, 0}};
  const Blob inputs[] = {Noise(1, 5, 39, 70, 1), Noise(1, 5, 39, 70, 2)};
  Engine engine(ctx, net, {inputs[0], gate});
  ASSERT_EQ(ZEM_OK, engine.create_code());
  // A float, because an int in the braces of the last comparison would be a narrowing conversion.
  for (const float run : {1, 2, 3}) {
    std::vector<Blob> outputs[2];
    const auto ask = [&](int i) { EXPECT_EQ(ZEM_OK, engine.Run({inputs[i], gate}, outputs[i])); };
    // Both requests have to be under way at once. Asked one after the other, the first would wait
    // in the pair layer for a partner that never comes.
    std::thread other([&] { ask(1); });
    ask(0);
    other.join();
    for (const int i : {0, 1}) {
      // The reference uses the net without the pair layer, as a single plain run would have no
      // partner there.
      const Blob expected = Plain(alone, inputs[i]);
      ASSERT_EQ(2, outputs[i].size());
      ExpectBlob(expected, outputs[i][0], ToleranceOf(net.mode));
      EXPECT_NE(expected.values, outputs[i][0].values);  // halves, so from the device
      EXPECT_EQ((std::vector<float>{1, 0, run}), outputs[i][1].values);
    }
  }
}

TEST(DeviceNets, GiveTheSameBitsOnTwoContextsAndAnyThreads) {
  const Net net = Sandwich(ZEMRUNNINGMODE_D3D_FP16);
  const Blob input = Noise(1, 9, 23, 30);
  const Context one = Context::For(net.mode, 1);
  const Context four = Context::For(net.mode, 4);
  std::vector<Blob> outputs[2];
  const auto run = [&](const Context& ctx, std::vector<Blob>& results) {
    Engine engine(ctx, net, {input});
    // Several runs on each side make it likely that the two contexts are at work at the same time.
    // The last result is the one compared.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(ZEM_OK, engine.Run({input}, results));
  };
  std::thread other([&] { run(one, outputs[0]); });
  run(four, outputs[1]);
  other.join();
  // Exact, although one context has one thread and the other four: the way the work is divided
  // must not show in the values.
  ExpectBlob(outputs[0].at(0), outputs[1].at(0), 0);
}

TEST(DeviceLayers, ServeEveryNumberOfChannels) {
  // A texel holds four channels. 4 fills one exactly, 1 and 3 leave lanes spare in the only one, 6
  // and 33 in the last of several.
  for (const auto& [c, h, w] :
       {std::array{1, 1, 1}, {3, 5, 7}, {4, 1, 1}, {6, 13, 50}, {33, 13, 70}}) {
    const std::string count = std::to_string(c);
    const std::string numbers = Floats(Noise(1, 1, 1, c, 5).values);
    // The weights follow in the order of the layers: c slopes for a, c factors and c offsets for
    // b, one slope for c, two lots of c for e and c factors for g. That makes 6c + 1 floats, 19
    // for three channels. A layer added to the text needs its numbers at the same place in this
    // row.
    Net net{"Input i 0 1 in\nPReLU a 1 1 in a " + count + "\nScale b 1 1 a b " + count +
                " 1\nPReLU c 1 1 b c 1\nHSwish d 1 1 c d\nTorchBn e 1 1 d e " + count +
                " 0\nReLU f 1 1 e f 0.3\nScale g 1 1 f g " + count +
                " 0\nPower h 1 1 g h 3 1 -0.1\nSigmoid j 1 1 h j\nHSigmoid k 1 1 j out",
            {"in"},
            {"out"},
            numbers + numbers + numbers + Floats({0.5f}) + numbers +
                Floats(std::vector<float>(c, 1)) + numbers};
    const Blob input = Noise(1, c, h, w);
    for (const ZEMRunningMode_ mode : kDeviceModes) {
      // Once with outputs of their own and once with layers that may write over their inputs.
      for (const bool inplace : {false, true}) {
        SCOPED_TRACE(count + " channels, mode " + std::to_string(mode));
        net.mode = mode;
        net.inplace = inplace;
        const Context ctx = Context::For(mode, 3);
        Engine engine(ctx, net, {input});
        ExpectAsPlain(engine, net, input);
      }
    }
  }
}

TEST(DeviceLayers, RefuseToRunWithoutWhatTheirProgramsNeed) {
  const Blob x = Noise(1, 5, 2, 2);
  const LayerCase prelu = {"PReLU", "1", {x}, {}, Floats({1})};
  const LayerCase scale = {"Scale", "5 0", {x}, {}, Floats({1, 2, 3, 4, 5})};
  // The rows with a call have sound parameters and lose an object while the weights go up. Those
  // with a null let each call through and are refused for their counts, such as 4 slopes for 5
  // channels.
  const struct {
    LayerCase row;
    const char* failing_at_the_push;
    ZEMErrorCode_ code;
  } cases[] = {{prelu, "CreateTexture3D", ZEM_INVALID_ARGUMENT},
               {{"PReLU", "0", {x}, {}, Floats({1})}, nullptr, ZEM_INVALID_ARGUMENT},
               {{"PReLU", "4", {x}, {}, Floats({1, 2, 3, 4})}, nullptr, ZEM_FAILED},
               {scale, "CreateShaderResourceView", ZEM_FAILED},
               {{"Scale", "1 0", {x}, {}, Floats({1})}, nullptr, ZEM_FAILED}};
  for (const auto& [row, failing, code] : cases) {
    const Device device;
    std::optional<FailingCall> failure(failing);
    Engine engine(device.ctx, NetOf(row, ZEMRUNNINGMODE_D3D_FP32), {x});
    // Nothing fails from here on, so the code of the run comes from what was missing after the
    // creation. The creation itself still answers ZEM_OK.
    failure.reset();
    std::vector<Blob> outputs;
    EXPECT_EQ(ZEM_OK, engine.create_code());
    EXPECT_EQ(code, engine.Run({x}, outputs)) << row.type << " " << row.params;
  }
}

TEST(DeviceNets, UploadAgainWhatFailed) {
  const Blob x = Noise(1, 1, 2, 2);
  for (const LayerCase& row :
       {LayerCase{"Scale", "1 1", {x}, {}, Floats({2, 3})},
        {"Linear", "2 1", {x}, {}, Floats({1, 2, 3})},
        {"Convolution", "1 1 1 0 1 1 1", {x}, {}, Word(0) + Floats({2, 3})},
        {"Deconvolution", "1 2 2 0 1 1 4", {x}, {}, Word(0) + Floats({1, 2, 3, 4, 5})}}) {
    for (const ZEMRunningMode_ mode : kDeviceModes) {
      for (const char* call : {"CreateTexture3D", "CreateTexture2D", "CreateBuffer"}) {
        // Puts the failure at the first, second or third call of its kind, so that weights and
        // offsets are each hit in turn.
        for (const int spared : {0, 1, 2}) {
          SCOPED_TRACE(row.type + ", " + call + ", mode " + std::to_string(mode));
          const Context ctx = Context::For(mode);
          const Net net = NetOf(row, mode);
          {
            const FailingCall failing(call, spared);
            const Engine first(ctx, net, {x});  // the next one finds its net in the pool
          }
          // Made after the failing call is gone, with the net that the first engine left half
          // uploaded.
          Engine engine(ctx, net, {x});
          std::vector<Blob> outputs;
          // Its code is ignored, because this run may still report the lost upload. The one after
          // it has to be right.
          engine.Run({x}, outputs);
          ExpectAsPlain(engine, net, x);
        }
      }
    }
  }
}

TEST(DeviceNets, RefuseALayerThatWritesItsOwnInput) {
  // The layer names x among its inputs and again among its outputs.
  Net net = {"Input i 0 1 x\nConcat c 2 2 x x y x", {"x"}, {"y"}};
  const Blob x = Noise(1, 4, 30, 30);
  for (const ZEMRunningMode_ mode : {ZEMRUNNINGMODE_C, ZEMRUNNINGMODE_D3D_FP32}) {
    net.mode = mode;
    std::vector<Blob> outputs;
    // The temporaries live to the end of the whole expression and go in reverse order, so the
    // context outlasts its engine.
    EXPECT_EQ(ZEM_FAILED, Engine(Context::For(mode), net, {x}).Run({x}, outputs));
  }
}

// One layer outside an engine.
class DeviceLayerBase : public testing::Test {
 protected:
  DeviceLayerBase() {
    net_->set_ctx(static_cast<ZEMContextInterface*>(device_.ctx.handle()));
    // One value below 0 and one above either slope used in these tests, so both ends of the clamp
    // are seen.
    std::vector<float> values = {-2, 8};
    inputs_[0]->SyncFromCustomBuff(device_.rt, ZEM_FP32, ZEM_FP32, values.data());
  }
  ZEMErrorCode_ Forward(ZEMLayer& layer) {
    return layer.Forward(device_.rt, false, inputs_, outputs_);
  }
  std::vector<float> ValuesOf(ZEMTensor& tensor) {
    std::vector<float> values(2);
    tensor.SyncToCustomBuff(device_.rt, ZEM_FP32, values.data());
    return values;
  }

  // Declared first, so it is built before the net and the tensors and destroyed after them. The
  // net gets a bare pointer to its context.
  const Device device_;
  const std::shared_ptr<ZEMNet> net_ = std::make_shared<ZEMNet>();
  ZEMLayer::Tensors inputs_ = {MakeTensor(1, 1, 1, 2)};
  ZEMLayer::Tensors outputs_ = {std::make_shared<ZEMTensor>()};
};

TEST_F(DeviceLayerBase, RunsBetweenAPushAndClear) {
  ZEMReLUD3D<ZEMRUNNINGMODE_D3D_FP32> layer;
  layer.set_layer_type("ReLUX");
  layer.set_slope(6);
  const LogLines log;
  EXPECT_EQ(ZEM_FAILED, layer.SyncParamToDev());  // it has no net
  EXPECT_EQ(ZEM_FAILED, Forward(layer));
  ASSERT_TRUE(log.Has("query device param failed"));
  EXPECT_TRUE(log.Has("zemrelu_d3d"));
  layer.set_net(net_);
  EXPECT_EQ(ZEM_OK, layer.SyncParamToDev());
  // Each call is needed for the first run. A failed attempt must leave nothing behind that would
  // stop the successful one below.
  for (const char* call : {"CreateComputeShader", "CreateBuffer"}) {
    const FailingCall failing(call);
    EXPECT_EQ(ZEM_FAILED, Forward(layer)) << call;
  }
  EXPECT_TRUE(log.Has("load _compute_shader shader failed"));
  ASSERT_EQ(ZEM_OK, Forward(layer));
  EXPECT_EQ((std::vector<float>{0, 6}), ValuesOf(*outputs_[0]));
  // Changed without another SyncParamToDev, and the next run must follow it: 8 is now cut to 5.
  layer.set_slope(5);
  ASSERT_EQ(ZEM_OK, layer.ForwardInplace(device_.rt, false, inputs_));
  EXPECT_EQ((std::vector<float>{0, 5}), ValuesOf(*inputs_[0]));
  // Takes back what SyncParamToDev made. Without another push the layer refuses to run, as it did
  // at the start.
  layer.Clear();
  EXPECT_EQ(ZEM_FAILED, Forward(layer));
}

TEST_F(DeviceLayerBase, LeavesToTheTwinWhatItDoesNotSupport) {
  struct Choosy : ZEMHSwishD3D<ZEMRUNNINGMODE_D3D_FP32> {
    bool IsSupported(const std::shared_ptr<ZEMRTResource>&, bool, const Tensors&) override {
      return supported;
    }
    bool supported = false;
  } layer;
  layer.set_net(net_);
  layer.SyncParamToDev();
  ASSERT_EQ(ZEM_OK, Forward(layer));
  // The output holds plain floats instead of a texture type, which shows that the device did not
  // compute it. The hard swish of 8 is 8 * 6 / 6, so 8.
  EXPECT_TRUE(outputs_[0]->IsDataTypeValid(ZEM_FP32));
  EXPECT_EQ(8, ValuesOf(*outputs_[0])[1]);
  layer.supported = true;
  const LogLines log;
  EXPECT_EQ(ZEM_FAILED, layer.ForwardInplace(device_.rt, false, inputs_));
  EXPECT_TRUE(log.Has("_shaders forword not  exist"));
}

TEST(DeviceNets, AConvolutionSeesNothingOfSpareLanes) {
  // Six channels leave two lanes spare in the second texel, and 0 to the power of -2 is infinity.
  // The sum of the six proper values is 4 * 1 + 0.25 + 4 = 8.25, which a single infinite lane
  // would spoil.
  Net net = {"Input in 0 1 x\nPower p 1 1 x y -2 1 0\nConvolution c 1 1 y z 1 1 1 0 0 1 6\n",
             {"x"},
             {"z"},
             Word(0) + Floats({1, 1, 1, 1, 1, 1})};
  const Blob input = {1, 6, 1, 1, {1, 1, 1, 1, 2, 0.5}};
  for (const ZEMRunningMode_ mode : kDeviceModes) {
    net.mode = mode;
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, Engine(Context::For(mode), net, {input}).Run({input}, outputs));
    ExpectBlob({1, 1, 1, 1, {8.25}}, outputs[0]);
  }
}

TEST(DeviceLayers, KeepSpareLanesAtZero) {
  const Device device;
  const auto net = std::make_shared<ZEMNet>();
  net->set_ctx(static_cast<ZEMContextInterface*>(device.ctx.handle()));
  // The creators have to be registered before one is looked up. at() throws if the layer has none
  // for this mode.
  InitLayerMap();
  const auto layer =
      ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(ZEMRUNNINGMODE_D3D_FP16).at("Power")();
  std::list<std::string> params = {"-2", "1", "0"};  // of 0 that is infinity
  layer->LoadParam(params, true);
  layer->set_net(net);
  layer->SyncParamToDev();
  ZEMLayer::Tensors inputs = {MakeTensor(1, 6, 1, 1)}, outputs = {std::make_shared<ZEMTensor>()};
  std::vector<float> values = {1, 1, 1, 1, 2, -0.5}, texel(4);
  inputs[0]->SyncFromCustomBuff(device.rt, ZEM_D3D_FP16, ZEM_FP32, values.data());
  ASSERT_EQ(ZEM_OK, layer->Forward(device.rt, false, inputs, outputs));
  // Reads the texel of the last two channels directly, since a download would leave out the spare
  // lanes. 2 gives 0.25, -0.5 gives 4, and the other two lanes must be 0.
  TextureToRead(*outputs[0], ZEM_D3D_FP16)->texture()->view().Read(0, 1, 4, texel.data());
  EXPECT_EQ((std::vector<float>{0.25, 4, 0, 0}), texel);
}

}  // namespace
}  // namespace zem::test
