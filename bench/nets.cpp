/*
 * Builds the benchmark nets as lists of layers with made-up weights. A net's write function calls
 * NetWriter's methods in order; each one appends a layer that reads the blob in last_, and those
 * with weights append them to one common array. Description then gives the layers as JSON, and
 * Kernels finds a convolution's weights again through the offset that Add has stored. Chain,
 * SumNet and the Write functions describe the shapes, and ConvNets gives them names and input
 * sizes.
 */
#include "bench/nets.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <utility>

#include <json/value.h>
#include <json/writer.h>

namespace zem::bench {

constexpr int kDw = NetWriter::kDw;

void AddNoise(size_t count, float limit, std::vector<float>& values) {
  // The seed is the current length, so the same calls in the same order repeat the same values,
  // while layers that share one array get different ones.
  std::mt19937 random(values.size());
  std::uniform_real_distribution<float> noise(-limit, limit);
  for (size_t i = 0; i < count; ++i) values.push_back(noise(random));
}

// Starts at blob -1, so that the Input layer finds nothing to read and becomes blob 0. From then
// on a blob's number is its layer's index.
NetWriter::NetWriter(const ConvNet& net, bool merges_relu)
    : input_(net.input), merges_relu_(merges_relu), last_{-1, net.input.c} {
  Add("Input", {});
  net.write(*this);
}

// The largest magnitude without the bias: weights from -0.7 to 0.5 give 0.7. There must be at
// least one weight.
float NetWriter::Kernel::largest() const {
  const auto [min, max] = std::ranges::minmax(weights);
  return std::max(-min, max);
}

// The spans point into weights_, so they hold only until more weights are added. A record has one
// unused word, then all weights by output channel, then the biases. For 3 inputs, 64 outputs and a
// 3x3 kernel there are 1728 weights, 27 for each output; kernel 1 begins at 27 and its bias is at
// 1729.
std::vector<NetWriter::Kernel> NetWriter::Kernels(const Layer& layer) const {
  if (!layer.type.starts_with("Convolution")) return {};
  const size_t count = layer.params.at("weight_data_size");
  const size_t outputs = layer.params.at("output_channel"), products = count / outputs;
  const float* weights = &weights_[layer.weights + 1];  // behind the word that isn't used
  std::vector<Kernel> kernels;
  for (size_t i = 0; i < outputs; ++i)
    kernels.push_back({{weights + i * products, products}, weights[count + i]});
  return kernels;
}

// The last layer is known only when the net is complete; before that, "output" names whatever was
// added latest.
std::string NetWriter::NameOf(size_t blob) const {
  if (blob == 0) return "input";
  return blob + 1 == layers_.size() ? "output" : std::to_string(blob);
}

// The JSON has no weight offsets, so a reader has to take the weights in the order of the layers.
std::string NetWriter::Description() const {
  Json::Value net;
  for (size_t i = 0; i < layers_.size(); ++i) {
    Json::Value layer;
    const auto connect = [&](const std::string& side, const std::vector<int>& blobs) {
      for (const int blob : blobs) layer[side + "_blobs"].append(NameOf(blob));
      layer[side + "_blob_cnt"] = layer[side + "_blobs"].size();
    };
    connect("input", layers_[i].inputs);
    connect("output", {static_cast<int>(i)});
    layer["layer_type"] = layers_[i].type;
    layer["layer_name"] = NameOf(i);
    // Makes layers without parameters write an empty object instead of null.
    layer["layer_param"] = Json::objectValue;
    for (const auto& [key, value] : layers_[i].params) layer["layer_param"][key] = value;
    net["layer_info"].append(layer);
  }
  net["layer_cnt"] = net["layer_info"].size();
  return Json::writeString(Json::StreamWriterBuilder(), net);
}

// Has to be called before the layer's weights are added, since it records the present end of
// weights_ as their beginning. The channel count stays as it is, so callers that change it do so
// themselves.
void NetWriter::Add(const char* type, Params params, const Blob* second) {
  std::vector<int> inputs;
  if (last_.number >= 0) inputs.push_back(last_.number);
  if (second) inputs.push_back(second->number);
  layers_.push_back({type, std::move(params), inputs, weights_.size()});
  ++last_.number;
}

void NetWriter::Convolve(int outputs, int kernel, int stride, int pad) {
  const int group = outputs == kDw ? last_.channels : 1;
  // Needs the channels of the input, so it comes before they are replaced. A plain 3x3 layer on 64
  // channels has 576 products for each output, a depthwise one 9.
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
  // The additional value is the unused word in front of the weights. The limit gives a variance of
  // 2 / products, which makes up for the half that a ReLU drops, so values neither fade nor
  // explode in deep nets. For 576 products it is about 0.1.
  AddNoise(1 + count, std::sqrt(6.0f / products), weights_);
  AddNoise(last_.channels, 0.1f, weights_);
}

// Unlike a convolution, its record has no unused word in front, and last_.channels doesn't change.
// The limit gives a variance of 1 / inputs.
void NetWriter::Linear(int inputs, int outputs) {
  Add("Linear", {{"num_input", inputs}, {"num_output", outputs}});
  AddNoise(outputs * inputs, std::sqrt(3.0f / inputs), weights_);
  AddNoise(outputs, 0.1f, weights_);
}

// Three matrices for the inputs, three for the state and two sets of three biases, as for two
// gates and a candidate state. Their order is part of the record. With 400 inputs and units that
// is 480000 + 480000 + 2400 values.
void NetWriter::Gru(int inputs, int units) {
  Add("GRU", {{"num_input", inputs}, {"num_output", units}});
  AddNoise(3 * units * inputs, std::sqrt(3.0f / inputs), weights_);
  AddNoise(3 * units * units, std::sqrt(1.5f / units), weights_);
  AddNoise(6 * units, 0.1f, weights_);
}

void NetWriter::Relu() {
  Layer& layer = layers_.back();
  // Merging adds no layer and no blob, so last_ still names the convolution's result. Once merged,
  // the type differs, and another ReLU would become a layer of its own.
  if (!merges_relu_ || layer.type != "Convolution") return Add("ReLU", {{"slope", 0}});
  layer.type = "ConvolutionReLU";
  layer.params["slope"] = 0;
}

void NetWriter::Concat(const Blob& second) {
  Add("Concat", {}, &second);
  // Only after Add: the new blob has the channels of both inputs, so 32 and 64 make 96.
  last_.channels += second.channels;
}

namespace {

// Behind a step's ReLU. Sums and concatenations take the input of the step before it as well.
enum Then { kNothing, kPool2x2, kSum, kConcat, kEnlarge };
struct Step {
  int outputs;
  int kernel;
  int stride = 1;
  Then then = kNothing;
};

// A chain of convolutions with a border of half their kernel, and an activation behind all but the
// last.
struct Chain {
  std::vector<Step> steps;
  void (NetWriter::*activate)() = &NetWriter::Relu;
  bool pads_apart = false;  // as HalveSize

  void operator()(NetWriter& net) const;
};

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

void Chain::operator()(NetWriter& net) const {
  NetWriter::Blob input = {}, earlier;
  for (const Step& step : steps) {
    // Shifts by one step: `input` becomes what this step reads, and `earlier` what the step before
    // it read. So a kSum in the third step adds the result of the first. Both blobs need the same
    // size, and for a sum the same channels, so neither of the two steps may have a stride then.
    earlier = std::exchange(input, net.last());
    if (pads_apart && step.stride == 2) {
      HalveSize(step.outputs, step.kernel, net);
    } else {
      net.Convolve(step.outputs, step.kernel, step.stride, step.kernel / 2);
    }
    // Compares addresses, since steps with equal values can occur more than once.
    if (&step != &steps.back()) (net.*activate)();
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

// Channels weighed by what the whole picture has in them.
void SqueezeAndExcite(NetWriter& net) {
  // A copy, since last() returns a reference to what the following calls change.
  const NetWriter::Blob whole = net.last();
  net.Add(
      "Pooling",
      {{"pooling_type", 1}, {"kernel_size", 0}, {"stride", 1}, {"pad", 0}, {"global_pooling", 1}});
  // A bottleneck: 16 channels shrink to 4 and return to 16, one weight for each channel of the
  // blob they scale.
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
  // Results at a half, a quarter and an eighth of the size, kept for the way back up. For 256x144
  // these are 128x72, 64x36 and 32x18.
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
  // Replaces the earlier blob of the same size, so that the way up joins the deeper one.
  sizes[2] = net.last();
  point(96, true);
  HalveSize(kDw, 5, net);
  net.Add("HSwish", {});
  SqueezeAndExcite(net);
  net.Convolve(40, 1, 1, 0);
  // Widens 40 channels to 128, filters each of them and narrows back to 40, without which the sum
  // wouldn't fit.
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
    // Matches the channels of the stored blob before its size is reached, since a sum needs both
    // to agree.
    point(sizes[i].channels, false);
    net.Add("Bilinearupsampling", {{"stride", 2}});
    net.Sum(sizes[i]);
    net.Convolve(kDw, 3, 1, 1);
    net.Relu();
  }
  net.Convolve(1, 1, 1, 0);
  net.Add("Sigmoid", {});
}

// Behind the first step, each becomes a depthwise layer with its kernel and stride, and a 1x1
// layer.
std::vector<Step> Separable(const std::vector<Step>& steps) {
  // There must be at least one step. {64, 3}, {128, 3, 2} behind it become {kDw, 3}, {64, 1},
  // {kDw, 3, 2}, {128, 1}, so 16 steps give 31 layers. What a step has in `then` isn't carried
  // over.
  std::vector<Step> layers = {steps[0]};
  for (size_t i = 1; i < steps.size(); ++i) {
    layers.push_back({kDw, steps[i].kernel, steps[i].stride});
    layers.push_back({steps[i].outputs, 1});
  }
  return layers;
}

// Finds points: depthwise 5x5 layers whose results are added to what they came from.
struct SumNet {
  struct Stage {
    int channels, sums;
  };
  std::vector<Stage> stages;  // each at half the size of the one before
  int outputs;

  void operator()(NetWriter& net) const {
    HalveSize(stages[0].channels, 3, net);
    net.Relu();
    for (const Stage& stage : stages) {
      // The first stage has been halved in front of the loop. Five stages take 224 to 112, 56, 28,
      // 14 and 7.
      if (&stage != &stages[0]) {
        HalveSize(kDw, 5, net);
        net.Convolve(stage.channels, 1, 1, 0);
        net.Relu();
      }
      for (int i = 0; i < stage.sums; ++i) {
        const NetWriter::Blob before = net.last();
        // A border of 2 keeps the size under a 5x5 kernel, as the sum below needs.
        net.Convolve(kDw, 5, 1, 2);
        net.Convolve(stage.channels, 1, 1, 0);
        net.Sum(before);
        net.Relu();
      }
    }
    net.Convolve(outputs, 1, 1, 0);
  }
};

void WriteMatting(NetWriter& net) {
  const auto convolve_twice = [&](int outputs, int stride) {
    net.Convolve(outputs, 3, stride, 1);
    net.Relu();
    net.Convolve(outputs, 3, 1, 1);
    net.Relu();
  };
  std::vector<NetWriter::Blob> sizes;
  for (const int channels : {64, 128, 256, 512, 1024}) {
    convolve_twice(channels, 2);
    sizes.push_back(net.last());
  }
  net.Convolve(1024, 3, 1, 1);
  net.Relu();
  // Begins at 3, since sizes[4] is what the way up starts from. At i = 3 the 1024 enlarged
  // channels and 512 stored ones make 1536, which the convolutions bring down to 512.
  for (int i = 3; i >= 0; --i) {
    net.Add("Bilinearupsampling", {{"stride", 2}});
    net.Concat(sizes[i]);
    convolve_twice(sizes[i].channels, 1);
  }
  net.Add("Bilinearupsampling", {{"stride", 2}});
  net.Convolve(1, 3, 1, 1);
  net.Add("Sigmoid", {});
}

// Says how much of each frequency is speech.
void WriteNoiseSuppressor(NetWriter& net) {
  constexpr int kFrequencies = 257, kUnits = 400;
  net.Linear(kFrequencies, kUnits);
  for (int i = 0; i < 3; ++i) net.Gru(kUnits, kUnits);
  net.Linear(kUnits, kFrequencies);
  net.Add("Sigmoid", {});
}

}  // namespace

// The list is built on the first call and lives until the end, so references into it stay valid.
// The memory benchmark shrinks the first net to 8x8 for its baseline, so the one in front has to
// work at that size.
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
  // Names give width before height, the dimensions height before width. The closing `true` belongs
  // to nets that go through HalveSize: AddNetRows leaves them out for a mode that can't run them.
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
      {"detector_512x512", {1, 3, 512, 512},
       Chain{Separable({{32, 3, 2}, {64, 3}, {128, 3, 2}, {128, 3}, {256, 3, 2}, {256, 3},
                        {512, 3, 2}, {512, 3}, {512, 3}, {512, 3}, {512, 3}, {512, 3},
                        {1024, 3, 2}, {1024, 3}, {512, 3}, {192, 3}}),
             &NetWriter::Relu6, true}, true},
      {"hand_224x224", {1, 3, 224, 224}, SumNet{{{24, 2}, {32, 3}, {64, 4}, {128, 4}, {192, 4}}, 63}, true},
      {"palm_192x192", {1, 3, 192, 192}, SumNet{{{32, 7}, {64, 8}, {128, 8}, {256, 8}}, 18}, true},
      {"age_112x112", {1, 3, 112, 112},
       Chain{Separable({{16, 3, 2}, {32, 3}, {64, 3, 2}, {64, 3}, {128, 3, 2}, {128, 3}, {256, 3, 2},
                        {256, 3}, {256, 3}, {256, 3}, {512, 3, 2}, {512, 3}, {101, 3}})}},
      {"noise_4x257", {1, 4, 1, 257}, WriteNoiseSuppressor},
      {"swish_256x144", {1, 3, 144, 256},
       Chain{{{32, 3, 2}, {32, 3}, {32, 3, 1, kSum}, {64, 3, 2}, {64, 3}, {64, 3, 1, kSum},
              {128, 3, 2}, {128, 3}, {128, 3, 1, kSum}, {24, 3}}, &NetWriter::HSwish}},
  };
  // clang-format on
  return nets;
}

// Five halvings and as many doublings have to meet at equal sizes, so height and width must be
// multiples of 32.
ConvNet MattingNet() { return {"matting_512x512", {1, 3, 512, 512}, WriteMatting}; }

}  // namespace zem::bench
