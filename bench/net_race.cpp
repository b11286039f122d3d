#include "bench/net_race.h"

#include <cmath>
#include <random>
#include <stdexcept>
#include <thread>
#include <utility>

#include <json/value.h>
#include <json/writer.h>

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

constexpr int kDw = 0;  // depthwise: a convolution has as many outputs as inputs

}  // namespace

using Params = std::initializer_list<std::pair<const char*, int>>;

// Writes a net down layer by layer. Each reads the one before, and some an earlier one too. Blobs
// bear their layers' numbers. The weights keep values as large as they are.
class NetWriter {
 public:
  struct Blob {
    int number, channels;
  };

  explicit NetWriter(int channels) : last_{-1, channels} { Add("Input", {}); }

  const Blob& last() const { return last_; }
  const std::vector<float>& weights() const { return weights_; }
  std::string Description() const {
    Json::Value net;
    net["layer_cnt"] = layers_.size();
    net["layer_info"] = layers_;
    return Json::writeString(Json::StreamWriterBuilder(), net);
  }

  void Add(const char* type, Params params, const Blob* second = nullptr) {
    Json::Value layer;
    const auto connect = [&](const std::string& side, std::initializer_list<int> blobs) {
      for (const int blob : blobs)
        if (blob >= 0) layer[side + "_blobs"].append(std::to_string(blob));
      layer[side + "_blob_cnt"] = layer[side + "_blobs"].size();
    };
    connect("input", {last_.number, second ? second->number : -1});
    connect("output", {++last_.number});
    layer["layer_type"] = type;
    layer["layer_name"] = std::to_string(last_.number);
    layer["layer_param"] = Json::objectValue;
    for (const auto& [key, value] : params) layer["layer_param"][key] = value;
    layers_.append(layer);
  }

  void Convolve(int outputs, int kernel, int stride, int pad) {
    const int group = outputs == kDw ? last_.channels : 1;
    const int products = last_.channels / group * kernel * kernel;
    if (group == 1) last_.channels = outputs;
    const int count = last_.channels * products;
    Add("Convolution", {{"output_channel", last_.channels},
                        {"kernel", kernel},
                        {"stride", stride},
                        {"pad", pad},
                        {"has_bias", 1},
                        {"group", group},
                        {"weight_data_size", count}});
    AddNoise(1 + count, std::sqrt(6.0f / products), weights_);
    AddNoise(last_.channels, 0.1f, weights_);
  }

  void Concat(const Blob& second) {
    Add("Concat", {}, &second);
    last_.channels += second.channels;
  }
  void Sum(const Blob& second) { Add("Eltwise", {{"op_type", 1}}, &second); }
  void Relu() { Add("ReLU", {{"slope", 0}}); }

 private:
  Blob last_;
  Json::Value layers_;
  std::vector<float> weights_;
};

namespace {

// Behind a step's ReLU. Sums and concatenations take the input of the step before it as well.
enum Then { kNothing, kPool2x2, kSum, kConcat, kEnlarge };
struct Step {
  int outputs;
  int kernel;
  int stride = 1;
  Then then = kNothing;
};

// A chain of convolutions with a border of half their kernel. All but the last have a ReLU.
struct Chain {
  std::vector<Step> steps;

  void operator()(NetWriter& net) const;
};

void Chain::operator()(NetWriter& net) const {
  NetWriter::Blob input = {}, earlier;
  for (const Step& step : steps) {
    earlier = std::exchange(input, net.last());
    net.Convolve(step.outputs, step.kernel, step.stride, step.kernel / 2);
    if (&step != &steps.back()) net.Relu();
    if (step.then == kPool2x2) {
      net.Add("Pooling", {{"pooling_type", 0},
                          {"kernel_size", 2},
                          {"stride", 2},
                          {"pad", 0},
                          {"global_pooling", 0}});
    }
    if (step.then == kEnlarge) net.Add("NearestUnsampling", {{"stride", 2}});
    if (step.then == kSum) net.Sum(earlier);
    if (step.then == kConcat) net.Concat(earlier);
  }
}

// Converted nets have their one-sided borders in layers of their own.
void HalveSize(int outputs, int kernel, NetWriter& net) {
  net.Add("Pad", {{"PadOnNBegin", 0},
                  {"PadOnNEnd", 0},
                  {"PadOnCBegin", 0},
                  {"PadOnCEnd", 0},
                  {"PadOnHBegin", 0},
                  {"PadOnHEnd", 1},
                  {"PadOnWBegin", 0},
                  {"PadOnWEnd", 1},
                  {"ConstantValue", 0}});
  net.Convolve(outputs, kernel, 2, kernel / 2 - 1);
}

// Channels weighed by what the whole picture has in them.
void SqueezeAndExcite(NetWriter& net) {
  const NetWriter::Blob whole = net.last();
  net.Add(
      "Pooling",
      {{"pooling_type", 1}, {"kernel_size", 0}, {"stride", 1}, {"pad", 0}, {"global_pooling", 1}});
  net.Convolve(whole.channels / 4, 1, 1, 0);
  net.Relu();
  net.Convolve(whole.channels, 1, 1, 0);
  net.Add("Sigmoid", {});
  net.Add("Eltwise", {{"op_type", 0}}, &whole);
}

// Cuts out people: down to a sixteenth of the size, and back to half of it.
void WritePortrait(NetWriter& net) {
  const auto point = [&](int outputs, bool swish) {
    net.Convolve(outputs, 1, 1, 0);
    swish ? net.Add("HSwish", {}) : net.Relu();
  };
  NetWriter::Blob sizes[3];
  HalveSize(16, 3, net);
  net.Add("HSwish", {});
  sizes[0] = net.last();
  point(16, false);
  HalveSize(kDw, 3, net);
  net.Relu();
  SqueezeAndExcite(net);
  net.Convolve(16, 1, 1, 0);
  sizes[1] = net.last();
  point(72, false);
  HalveSize(kDw, 3, net);
  net.Relu();
  net.Convolve(24, 1, 1, 0);
  sizes[2] = net.last();
  point(88, false);
  net.Convolve(kDw, 3, 1, 1);
  net.Relu();
  net.Convolve(24, 1, 1, 0);
  net.Sum(sizes[2]);
  sizes[2] = net.last();
  point(96, true);
  HalveSize(kDw, 5, net);
  net.Add("HSwish", {});
  SqueezeAndExcite(net);
  net.Convolve(40, 1, 1, 0);
  for (int i = 0; i < 2; ++i) {
    const NetWriter::Blob before = net.last();
    point(128, true);
    net.Convolve(kDw, 5, 1, 2);
    net.Add("HSwish", {});
    SqueezeAndExcite(net);
    net.Convolve(40, 1, 1, 0);
    net.Sum(before);
  }
  point(128, true);
  for (int i = 2; i >= 0; --i) {
    point(sizes[i].channels, false);
    net.Add("Bilinearupsampling", {{"stride", 2}});
    net.Sum(sizes[i]);
    net.Convolve(kDw, 3, 1, 1);
    net.Relu();
  }
  net.Convolve(1, 1, 1, 0);
  net.Add("Sigmoid", {});
}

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
  const auto deep = [](int k) {
    return Chain{{{64, k}, {64, k}, {64, k}, {64, k}, {32, k}, {12, k}}};
  };
  Chain residual = {{{32, 7, 2, kPool2x2}}};
  for (const int c : {32, 64, 128, 256}) {
    residual.steps.insert(residual.steps.end(),
                          {{c, 3, 2}, {c, 3}, {c, 3, 1, kSum}, {c, 3}, {c, 3, 1, kSum}, {c, 3}});
  }
  // clang-format off
  const Chain enlarging = {{
      {64, 5}, {64, 3}, {64, 3, 1, kSum}, {64, 3}, {64, 3, 1, kSum}, {64, 5}, {32, 3, 1, kConcat},
      {64, 1}, {32, 3, 1, kEnlarge}, {16, 3}, {3, 3}}};
  static const std::vector<ConvNet> nets = {
      {"3x3_64x64", {1, 3, 64, 64}, deep(3)},
      {"3x3_320x180", {1, 3, 180, 320}, deep(3)},
      {"5x5_64x64", {1, 3, 64, 64}, deep(5)},
      {"small_5x257", {1, 1, 5, 257}, Chain{{{16, 3}, {32, 3}, {32, 3}, {16, 3}}}},
      {"1x1_64x64", {1, 4, 64, 64},
       Chain{{{64, 1}, {128, 1}, {64, 1}, {128, 1}, {64, 1}, {4, 1}}}},
      {"depthwise_416x416", {1, 3, 416, 416},
       Chain{{{16, 3, 2}, {kDw, 3}, {32, 1}, {kDw, 3, 2}, {64, 1}, {kDw, 3}, {64, 1}, {kDw, 3, 2},
              {128, 1}, {kDw, 3}, {128, 1}, {kDw, 3, 2}, {256, 1}, {kDw, 3}, {24, 1}}}},
      {"pooled_416x416", {1, 3, 416, 416},
       Chain{{{16, 3, 1, kPool2x2}, {kDw, 3}, {32, 1, 1, kPool2x2}, {kDw, 3},
              {64, 1, 1, kPool2x2}, {kDw, 3}, {128, 1, 1, kPool2x2}, {kDw, 3},
              {256, 1, 1, kPool2x2}, {kDw, 3}, {24, 1}}}},
      {"enlarging_64x64", {1, 3, 64, 64}, enlarging},
      {"enlarging_128x96", {1, 3, 96, 128}, enlarging},
      {"enlarging_320x180", {1, 3, 180, 320}, enlarging},
      {"residual_150x150", {1, 3, 150, 150}, residual},
      {"portrait_256x144", {1, 3, 144, 256}, WritePortrait, true},
      {"portrait_640x368", {1, 3, 368, 640}, WritePortrait, true},
  };
  // clang-format on
  return nets;
}

NetRunner::NetRunner(const ConvNet& net, ZEMRunningMode_ mode, int threads)
    : context_(mode, threads) {
  NetWriter files(net.input.c);
  net.write(files);
  const std::string text = folder_.Write("net.json", files.Description());
  const std::string weights = folder_.Write(
      "net.bin",
      {reinterpret_cast<const char*>(files.weights().data()), 4 * files.weights().size()});
  const std::string last = std::to_string(files.last().number);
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

  Check(ZEMModelEngineCreate(context_.handle(), &param, &engine_), "ZEMModelEngineCreate");
  AddNoise(size_t{1} * size.n * size.c * size.h * size.w, 1, input_);
  Check(ZEMModelEngineGetBlobDimension(engine_, output, &size), "ZEMModelEngineGetBlobDimension");
  output_.resize(size_t{1} * size.n * size.c * size.h * size.w);
}

NetRunner::~NetRunner() { ZEMModelEngineDestroy(engine_); }

void NetRunner::Run() {
  void *input = input_.data(), *output = output_.data();
  Check(ZEMModelEngineDoProcess(engine_, &input, &output), "ZEMModelEngineDoProcess");
}

void AddNetRows(const std::string& prefix, ZEMRunningMode_ mode, ZEMRunningMode_ rival) {
  for (const ConvNet& net : ConvNets()) {
    if (net.pads && mode == ZEMRUNNINGMODE_FMA_NC8HWC8_FP32) continue;
    const std::string name = prefix + "/" + net.name + "/threads:";
    AddRow(name + "1", [=](benchmark::State& state) { RaceRival(state, net, mode, rival); });
    for (const int threads : {2, 4, 8}) {
      AddRow(name + std::to_string(threads),
             [=](benchmark::State& state) { RaceOneThread(state, net, mode, threads); });
    }
  }
}

}  // namespace zem::bench
