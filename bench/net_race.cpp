#include "bench/net_race.h"

#include <cmath>
#include <random>
#include <sstream>
#include <stdexcept>
#include <thread>
#include <utility>

#include "bench/compare.h"

namespace zem::bench {
namespace {

void Check(ZEMErrorCode_ code, const char* call) {
  if (code != ZEM_OK) throw std::runtime_error(call + (" answers " + std::to_string(code)));
}

void AddNoise(size_t count, float limit, std::vector<float>& values) {
  std::mt19937 random(values.size());
  std::uniform_real_distribution<float> noise(-limit, limit);
  for (size_t i = 0; i < count; ++i) values.push_back(noise(random));
}

// Blobs bear their layers' numbers. The weights keep values as large as they are.
struct NetFiles {
  explicit NetFiles(const ConvNet& net) {
    int channels = net.input.c;
    struct {
      int blob, channels;
    } input = {}, earlier;
    for (const ConvNet::Step& step : net.steps) {
      earlier = std::exchange(input, {last, channels});
      const int group = step.outputs == ConvNet::kDepthwise ? channels : 1;
      const int products = channels / group * step.kernel * step.kernel;
      if (step.outputs != ConvNet::kDepthwise) channels = step.outputs;
      Add("Convolution",
          {channels, step.kernel, step.stride, step.kernel / 2, 1, group, channels * products});
      AddNoise(1 + channels * products, std::sqrt(6.0f / products), weights);
      AddNoise(channels, 0.1f, weights);
      if (&step != &net.steps.back()) Add("ReLU", {0});
      if (step.then == ConvNet::kPool2x2) Add("Pooling", {0, 2, 2, 0, 0});
      if (step.then == ConvNet::kEnlarge) Add("NearestUnsampling", {2});
      if (step.then == ConvNet::kSum) Add("Eltwise", {1, 0}, earlier.blob);
      if (step.then == ConvNet::kConcat) {
        Add("Concat", {}, earlier.blob);
        channels += earlier.channels;
      }
    }
  }

  void Add(const char* type, std::initializer_list<int> params, int second_input = -1) {
    lines << type << " " << last + 1 << (second_input < 0 ? " 1 1 " : " 2 1 ") << last << " ";
    if (second_input >= 0) lines << second_input << " ";
    lines << last + 1;
    for (const int value : params) lines << " " << value;
    lines << "\n";
    ++last;
  }

  int last = 0;
  std::ostringstream lines;
  std::vector<float> weights;
};

// As between the frames of a video. The median, since what counts is how workers mostly wake.
double TimeAfterPauses(NetRunner& runner) {
  std::vector<double> times(15);
  for (double& time : times) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    time = Seconds([&] { runner.Run(); });
  }
  std::sort(times.begin(), times.end());
  return times[times.size() / 2];
}

void RaceRival(benchmark::State& state, const ConvNet& net, ZEMRunningMode_ mode,
               ZEMRunningMode_ rival_mode) {
  NetRunner own(net, mode), rival(net, rival_mode);
  const double first = Seconds([&] { own.Run(); });
  Race(state, [&] { own.Run(); }, {{"mode_" + std::to_string(rival_mode), [&] { rival.Run(); }}});
  state.counters["first_frame_slower"] = first * 1e6 / state.counters["us"];
}

void RaceOneThread(benchmark::State& state, const ConvNet& net, ZEMRunningMode_ mode, int threads) {
  NetRunner own(net, mode, threads), one(net, mode);
  Race(
      state, [&] { own.Run(); }, {{"one_thread", [&] { one.Run(); }}}, Clock::kWall);
  state.counters["with_pauses"] = TimeAfterPauses(one) / TimeAfterPauses(own);
}

}  // namespace

const std::vector<ConvNet>& ConvNets() {
  constexpr int kDw = ConvNet::kDepthwise;
  const auto deep = [](int k) {
    return std::vector<ConvNet::Step>{{64, k}, {64, k}, {64, k}, {64, k}, {32, k}, {12, k}};
  };
  using enum ConvNet::Then;
  // clang-format off
  const std::vector<ConvNet::Step> enlarging = {
      {64, 5}, {64, 3}, {64, 3, 1, kSum}, {64, 3}, {64, 3, 1, kSum}, {64, 5}, {32, 3, 1, kConcat},
      {64, 1}, {32, 3, 1, kEnlarge}, {16, 3}, {3, 3}};
  static const std::vector<ConvNet> nets = {
      {"3x3_64x64", {1, 3, 64, 64}, deep(3)},
      {"3x3_320x180", {1, 3, 180, 320}, deep(3)},
      {"5x5_64x64", {1, 3, 64, 64}, deep(5)},
      {"small_5x257", {1, 1, 5, 257}, {{16, 3}, {32, 3}, {32, 3}, {16, 3}}},
      {"1x1_64x64", {1, 4, 64, 64}, {{64, 1}, {128, 1}, {64, 1}, {128, 1}, {64, 1}, {4, 1}}},
      {"depthwise_416x416", {1, 3, 416, 416},
       {{16, 3, 2}, {kDw, 3}, {32, 1}, {kDw, 3, 2}, {64, 1}, {kDw, 3}, {64, 1}, {kDw, 3, 2},
        {128, 1}, {kDw, 3}, {128, 1}, {kDw, 3, 2}, {256, 1}, {kDw, 3}, {24, 1}}},
      {"pooled_416x416", {1, 3, 416, 416},
       {{16, 3, 1, kPool2x2}, {kDw, 3}, {32, 1, 1, kPool2x2}, {kDw, 3}, {64, 1, 1, kPool2x2},
        {kDw, 3}, {128, 1, 1, kPool2x2}, {kDw, 3}, {256, 1, 1, kPool2x2}, {kDw, 3}, {24, 1}}},
      {"enlarging_64x64", {1, 3, 64, 64}, enlarging},
      {"enlarging_128x96", {1, 3, 96, 128}, enlarging},
      {"enlarging_320x180", {1, 3, 180, 320}, enlarging},
  };
  // clang-format on
  return nets;
}

NetRunner::NetRunner(const ConvNet& net, ZEMRunningMode_ mode, int threads) {
  const NetFiles files(net);
  const std::string text = folder_.Write(
      "net.param", std::to_string(files.last + 1) + " 0\nInput 0 0 1 0\n" + files.lines.str());
  const std::string weights = folder_.Write(
      "net.bin", {reinterpret_cast<const char*>(files.weights.data()), 4 * files.weights.size()});
  const std::string last = std::to_string(files.last);
  const char *input = "0", *output = last.c_str();
  ZEMBlobDimension_ size = net.input;
  ZEMModelEngineParam_ param = {};
  param.param_file = text.c_str();
  param.bin_file = weights.c_str();
  param.input_blobs = &input;
  param.output_blobs = &output;
  param.input_count = param.output_count = param.inplace_mode = 1;
  param.input_dim = &size;
  param.running_mode = mode;
  param.input_data_type = param.output_data_type = ZEM_FP32;

  ZEMInitParam_* init = nullptr;
  Check(ZEMGetInitParam4CPU(threads, &init), "ZEMGetInitParam4CPU");
  Check(ZEMInitialize(init, &context_), "ZEMInitialize");
  const ZEMErrorCode_ code = ZEMModelEngineCreate(context_, &param, &engine_);
  if (code != ZEM_OK) ZEMUninitialize(context_);
  Check(code, "ZEMModelEngineCreate");
  AddNoise(size_t{1} * size.n * size.c * size.h * size.w, 1, input_);
  Check(ZEMModelEngineGetBlobDimension(engine_, output, &size), "ZEMModelEngineGetBlobDimension");
  output_.resize(size_t{1} * size.n * size.c * size.h * size.w);
}

NetRunner::~NetRunner() {
  ZEMModelEngineDestroy(engine_);
  ZEMUninitialize(context_);
}

void NetRunner::Run() {
  void *input = input_.data(), *output = output_.data();
  Check(ZEMModelEngineDoProcess(engine_, &input, &output), "ZEMModelEngineDoProcess");
}

void AddNetRows(const std::string& prefix, ZEMRunningMode_ mode, ZEMRunningMode_ rival) {
  for (const ConvNet& net : ConvNets()) {
    const std::string name = prefix + "/" + net.name + "/threads:";
    AddRow(name + "1", [=](benchmark::State& state) { RaceRival(state, net, mode, rival); });
    for (const int threads : {2, 4, 8}) {
      AddRow(name + std::to_string(threads),
             [=](benchmark::State& state) { RaceOneThread(state, net, mode, threads); });
    }
  }
}

}  // namespace zem::bench
