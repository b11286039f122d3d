// A network as they are trained: several dozen layers with residual sums, dense concatenations and
// a pixel shuffle at the end.
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <functional>

#include "d3d/zemlayer_d3d.h"
#include "tests/device_support.h"
#include "tests/net_harness.h"
#include "tests/test_support.h"
#include "zem/engine/zemmodelengineimpl.h"

namespace zem::test {
namespace {

class Network {
 public:
  // Each call adds a layer and gives the number of its output. The picture is number 0.
  int Add(const std::string& type, const std::string& params, const std::vector<int>& inputs,
          const std::string& weights = "") {
    layers_.push_back({type, params, inputs, weights});
    return static_cast<int>(layers_.size());
  }

  int Convolution(int input, int inputs, int outputs, int kernel) {
    const int count = inputs * outputs * kernel * kernel;
    std::vector<float> weights = Noise(1, 1, 1, count + outputs, layers_.size()).values;
    // Outputs about as large as inputs: then every layer counts in the result.
    for (float& weight : weights) weight *= std::sqrt(2.0f / (inputs * kernel * kernel));
    const std::string params = std::to_string(outputs) + " " + std::to_string(kernel) + " 1 " +
                               std::to_string(kernel / 2) + " 1 1 " + std::to_string(count);
    return Add("Convolution", params, {input}, Word(0) + Floats(weights));
  }

  size_t size() const { return layers_.size(); }

  Net Whole() const {
    const auto blob = [](int number) { return "b" + std::to_string(number) + " "; };
    Net net = {"Input picture 0 1 b0", {"b0"}, {"b" + std::to_string(size())}};
    for (size_t i = 0; i < size(); ++i) {
      const Layer& layer = layers_[i];
      net.text += "\n" + layer.type + " l" + std::to_string(i + 1) + " " +
                  std::to_string(layer.inputs.size()) + " 1 ";
      for (const int input : layer.inputs) net.text += blob(input);
      net.text += blob(i + 1) + layer.params;
      net.weights += layer.weights;
    }
    return net;
  }

  // The last output, each layer run in a net of its own.
  Blob OneByOne(const Blob& picture) const {
    std::vector<Blob> blobs = {picture};
    for (const Layer& layer : layers_) {
      std::vector<Blob> inputs;
      for (const int input : layer.inputs) inputs.push_back(blobs[input]);
      std::vector<Blob> outputs;
      EXPECT_EQ(ZEM_OK, RunNet(NetOf({layer.type, layer.params, inputs, {}, layer.weights}), inputs,
                               outputs));
      blobs.push_back(outputs.at(0));
    }
    return blobs.back();
  }

 private:
  struct Layer {
    std::string type;
    std::string params;
    std::vector<int> inputs;
    std::string weights;
  };
  std::vector<Layer> layers_;
};

// Makes pictures of twice the size.
Network Enlarger() {
  constexpr int kChannels = 12;
  constexpr int kGrowth = 5;
  Network net;
  const int first = net.Convolution(0, 3, kChannels, 3);
  int x = first;
  for (int block = 0; block < 8; ++block) {
    int y = net.Convolution(x, kChannels, kChannels, 3);
    y = net.Add("PReLU", "1", {y}, Floats({0.2f}));
    y = net.Convolution(y, kChannels, kChannels, 3);
    x = net.Add("Eltwise", "1 0", {x, y});
  }
  x = net.Add("Eltwise", "1 0", {x, first});
  std::vector<int> dense = {x};
  int channels = kChannels;
  for (int step = 0; step < 5; ++step) {
    int y = net.Add("Concat", "", dense);
    y = net.Convolution(y, channels, kGrowth, 3);
    dense.push_back(net.Add("ReLU", "0", {y}));
    channels += kGrowth;
  }
  x = net.Add("Concat", "", dense);
  x = net.Convolution(x, channels, 12, 1);
  x = net.Add("PixelShuffle", "2", {x});
  const int enlarged = net.Add("NearestUnsampling", "2", {0});
  net.Add("Eltwise", "1 0", {x, enlarged});
  return net;
}

TEST(Network, GivesWhatItsLayersGiveOneByOne) {
  const Network network = Enlarger();
  ASSERT_GT(network.size(), 50u);
  const Blob small = Noise(1, 3, 10, 13, 1);
  const Blob large = Noise(1, 3, 17, 28, 2);
  const Blob next = Noise(1, 3, 17, 28, 3);
  const Blob expected[] = {network.OneByOne(small), network.OneByOne(large),
                           network.OneByOne(next)};
  for (const bool inplace : {false, true}) {
    SCOPED_TRACE(inplace ? "in place" : "");
    Net net = network.Whole();
    net.inplace = inplace;
    const Context ctx;
    const auto run = [&](Engine& engine, const Blob& picture, const Blob& expected) {
      std::vector<Blob> outputs;
      ASSERT_EQ(ZEM_OK, engine.Run({picture}, outputs));
      ExpectBlob(expected, outputs[0], 0);
    };
    {
      Engine engine(ctx, net, {small});
      run(engine, small, expected[0]);
      run(engine, small, expected[0]);
    }
    const LogLines lines;
    Engine engine(ctx, net, {large});
    EXPECT_TRUE(lines.Has("rNet:"));  // it took the first one's net
    run(engine, large, expected[1]);
    run(engine, next, expected[2]);
    run(engine, large, expected[1]);
  }
}

// While both live they share the context's scratch memory, and the block that the second one makes
// larger. Between its own requests each must find nothing of the other's.
TEST(Network, EnginesOfTwoSizesKeepApart) {
  const Blob pictures[] = {Noise(1, 3, 10, 13, 1), Noise(1, 3, 34, 58, 2)};
  Net net = Enlarger().Whole();
  net.inplace = true;
  for (const TestedMode& tested : TestedModes()) {
    if (!tested.IsSupported()) continue;
    SCOPED_TRACE("running mode " + std::to_string(tested.mode));
    net.mode = tested.mode;
    std::vector<Blob> alone[2];
    for (const int i : {0, 1}) ASSERT_EQ(ZEM_OK, RunNet(net, {pictures[i]}, alone[i]));
    const Context ctx = Context::For(tested.mode, 3);
    std::vector<std::unique_ptr<Engine>> engines;
    for (const int i : {0, 1, 0, 1, 1, 0}) {
      if (i == std::ssize(engines))
        engines.push_back(std::make_unique<Engine>(ctx, net, std::vector{pictures[i]}));
      std::vector<Blob> outputs;
      ASSERT_EQ(ZEM_OK, engines[i]->Run({pictures[i]}, outputs));
      EXPECT_EQ(alone[i][0].values, outputs[0].values) << "engine " << i;
    }
  }
}

// Makes a mask of classes with layers that all have a form for the device.
Network Segmenter() {
  Network net;
  const int first = net.Add("HSwish", "", {net.Convolution(0, 3, 10, 3)});
  int x = net.Add("Pooling", "0 2 2 0 0", {first});
  const int left = net.Add("Fetch", "0 5", {x});
  const int right = net.Add("ReLU", "0", {net.Convolution(net.Add("Fetch", "5 -1", {x}), 5, 7, 3)});
  x = net.Add("Shuffle", "2", {net.Add("Concat", "", {left, right})});

  // A weight for each channel, from the means of all.
  int gate = net.Add("Reshape", "12 1 1", {net.Add("ReduceMean", "", {x})});
  gate = net.Add("Linear", "12 12", {gate}, Floats(Noise(1, 1, 13, 12).values));
  gate = net.Add("Sigmoid", "", {net.Add("Permute", "0 1 2", {gate})});
  x = net.Add("Eltwise", "0 0", {x, gate});

  const int flow = net.Add("PixelShuffle", "2", {net.Convolution(x, 12, 8, 1)});
  const int moved = net.Add("GridSampler", "", {net.Add("Pooling", "1 3 1 1 0", {first}), flow});
  x = net.Add("Concat", "", {net.Add("Bilinearupsampling", "2", {x}), moved, 0});
  net.Add("Softmax", "0 0 0", {net.Convolution(x, 25, 3, 3)});
  return net;
}

// How many of the engine's tensors have memory on the processor's side.
int TensorsOnProcessor(const Engine& engine) {
  auto* impl = static_cast<ZEMModelEngineImpl*>(static_cast<ZEMEngineInterface*>(engine.handle()));
  std::shared_ptr<ZEMRTResource::TensorMap> tensors;
  impl->ctx()->rt_resource_mgr()->rtresource()->GetTensorMap4Net(impl->net().get(), tensors);
  return std::ranges::count_if(*tensors, [](const std::shared_ptr<ZEMTensor>& tensor) {
    std::shared_ptr<ZEMBuff> planes;
    return tensor && tensor->GetDataBuff(ZEM_FP32, planes) == ZEM_OK && planes;
  });
}

// In the device's four modes, and then from the pool at a larger size. `inspect` sees each engine.
void CheckOnDevice(const Network& network, const std::array<Blob, 2>& pictures,
                   const std::function<void(const Engine&, ZEMRunningMode_)>& inspect = {}) {
  std::vector<Blob> expected[2];
  for (const int i : {0, 1}) ASSERT_EQ(ZEM_OK, RunNet(network.Whole(), {pictures[i]}, expected[i]));
  for (const ZEMRunningMode_ mode : kDeviceModes) {
    for (const bool inplace : {false, true}) {
      SCOPED_TRACE("mode " + std::to_string(mode) + (inplace ? ", in place" : ""));
      Net net = network.Whole();
      net.mode = mode;
      net.inplace = inplace;
      const Context ctx = Context::For(mode, 3);
      for (const int i : {0, 1}) {
        const LogLines lines;
        Engine engine(ctx, net, {pictures[i]});
        EXPECT_EQ(i == 1, lines.Has("rNet:"));
        for (int request = 0; request < 2; ++request) {
          std::vector<Blob> outputs;
          ASSERT_EQ(ZEM_OK, engine.Run({pictures[i]}, outputs));
          const std::vector<float>& want = expected[i][0].values;
          ASSERT_EQ(want.size(), outputs[0].values.size());
          double largest = 0, worst = 0;
          for (size_t k = 0; k < want.size(); ++k) {
            const double error = std::abs(want[k] - outputs[0].values[k]);
            largest = std::max<double>(largest, std::abs(want[k]));
            worst = std::isnan(error) ? INFINITY : std::max(worst, error);
          }
          // Mode 13 cuts its weights, so the errors of all layers lean one way: the enlarging
          // network then has between 1.4e-3 and 2.3e-3, with exact sums too.
          const double for_halves = mode == ZEMRUNNINGMODE_D3D_FP16 ? 3e-3 : 2e-3;
          EXPECT_LE(worst / largest, DeviceDataType(mode) == ZEM_D3D_FP16 ? for_halves : 1e-5);
        }
        if (inspect) inspect(engine, mode);
      }
    }
  }
}

TEST(Network, GivesOnTheDeviceWhatTheProcessorGives) {
  CheckOnDevice(Enlarger(), {Noise(1, 3, 10, 13, 1), Noise(1, 3, 18, 28, 2)});
}

TEST(Network, StaysOnTheDevice) {
  CheckOnDevice(Segmenter(), {Noise(1, 3, 10, 12, 1), Noise(1, 3, 18, 28, 2)},
                [](const Engine& engine, ZEMRunningMode_ mode) {
                  // Modes 12 and 13 leave the softmax, and so its input and its output, to the
                  // processor.
                  EXPECT_EQ(mode <= ZEMRUNNINGMODE_D3D_FP16 ? 2 : 0, TensorsOnProcessor(engine));
                });
}

}  // namespace
}  // namespace zem::test
