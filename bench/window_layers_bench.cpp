/*
 * Times convolution, deconvolution and pooling layers against loops that compute one output
 * element at a time from its window. Each benchmark sets up its layer from text parameters, with
 * weights from a stream where it has them, and gives Run a lambda that writes one element;
 * CompareWithLoop then gets both sides. Convolve serves deconvolution as well, which becomes a
 * convolution of stride 1 over an input spread out with zeros. The tables at the end register a
 * row for each shape.
 */
#include <cfloat>
#include <list>
#include <sstream>

#include "bench/layer_loop.h"
#include "zem/layers/cpu/zemconvolution.h"
#include "zem/layers/cpu/zemdeconvolution.h"
#include "zem/layers/cpu/zempooling.h"

namespace zem::bench {
namespace {

// Without a border, so that both sides read the same buffer.
struct Shape {
  int inputs, outputs, size, kernel, stride, group;

  int out_size() const { return (size - kernel) / stride + 1; }
  int inputs_per_group() const { return inputs / group; }
  // Each output sees only the inputs of its own group, so 64 channels in 64 groups with a 3x3
  // kernel need 64 * 1 * 9 = 576 weights. Inputs and outputs must be divisible by `group`.
  int weights() const { return outputs * inputs_per_group() * kernel * kernel; }
};

template <typename Element>
void Run(benchmark::State& state, ZEMLayer& layer, const Shape& s, Element element) {
  const test::Resource resource;
  const auto input = MakeInput(resource, s.inputs, s.size, s.size);
  // A reference into `input`, which therefore has to live until the comparison is over.
  ZEMBuffFp32& in = Buff(*input);
  CompareWithLoop(state, resource, layer, {input},
                  [&](ZEMBuffFp32& out, int ch, int y, int x) { element(in, out, ch, y, x); });
}

// The parameters and the weights, which a "Convolution" and a "Deconvolution" read alike.
std::vector<float> Load(ZEMLayer& layer, const Shape& s, int stride) {
  std::list<std::string> tokens;
  for (const int value : {s.outputs, s.kernel, stride, 0, 0, s.group, s.weights()}) {
    tokens.push_back(std::to_string(value));
  }
  layer.LoadParam(tokens, true);
  // One word more than the weights: the stream begins with it, and it is dropped before the vector
  // is returned. The first real weight is thus the one for i = 1: 31 % 17 = 14, and 14 / 16 - 0.5
  // = 0.375.
  std::vector<float> weights(s.weights() + 1);
  for (size_t i = 0; i < weights.size(); ++i)
    weights[i] = static_cast<float>(i * 31 % 17) / 16 - 0.5f;
  std::istringstream file(
      std::string(reinterpret_cast<const char*>(weights.data()), weights.size() * sizeof(float)));
  layer.LoadBin(file);
  weights.erase(weights.begin());  // a word without a meaning
  return weights;
}

// The stride is an argument of its own because Deconvolution passes 1 instead of s.stride. There
// is no check of bounds: the input must reach to y * stride + kernel - 1, and likewise in x.
void Convolve(const Shape& s, int stride, const float* weights, ZEMBuffFp32& in, ZEMBuffFp32& out,
              int oc, int y, int x) {
  // The first input channel of the group that `oc` belongs to. With one group it is 0; with 64
  // outputs in 64 groups, output 5 reads only input 5.
  const int first = oc / (s.outputs / s.group) * s.inputs_per_group();
  // The weights lie by output, then input within the group, then row and column. The pointer just
  // moves on, so the loops below must keep this order.
  const float* weight = weights + oc * s.inputs_per_group() * s.kernel * s.kernel;
  At(out, oc, y, x) = 0;
  for (int ic = first; ic < first + s.inputs_per_group(); ++ic) {
    for (int ky = 0; ky < s.kernel; ++ky) {
      for (int kx = 0; kx < s.kernel; ++kx) {
        At(out, oc, y, x) += *weight++ * At(in, ic, y * stride + ky, x * stride + kx);
      }
    }
  }
}

void Convolution(benchmark::State& state, const Shape& s) {
  ZEMConvolution layer;
  layer.set_layer_type("Convolution");
  const std::vector<float> weights = Load(layer, s, s.stride);
  Run(state, layer, s, [&](ZEMBuffFp32& in, ZEMBuffFp32& out, int oc, int y, int x) {
    Convolve(s, s.stride, weights.data(), in, out, oc, y, x);
  });
}

// The loop runs over an input that is spread out already.
void Deconvolution(benchmark::State& state, const Shape& s) {
  ZEMDeconvolution layer;
  Load(layer, s, s.stride);
  // Has to hold the same numbers as the input that Run makes for the layer, or the two sides would
  // work on different data.
  const std::vector<float> input = Values(s.inputs * s.size * s.size);
  // With size 64, stride 2 and kernel 4 the output has 63 * 2 + 4 = 130 rows. The canvas gets 133,
  // over which a 4x4 window at stride 1 takes exactly 130 positions.
  const int out_size = (s.size - 1) * s.stride + s.kernel;
  const int canvas_size = out_size + s.kernel - 1;
  std::vector<float> canvas(s.inputs * canvas_size * canvas_size);
  for (size_t i = 0; i < input.size(); ++i) {
    // Neighbours end up `stride` apart with zeros between them, behind a border of kernel - 1.
    // With stride 2 and kernel 4, rows 0 and 1 go to 3 and 5, so the first window touches row 0
    // only with its last line.
    const size_t y = i / s.size % s.size * s.stride + s.kernel - 1;
    const size_t x = i % s.size * s.stride + s.kernel - 1;
    canvas[(i / (s.size * s.size) * canvas_size + y) * canvas_size + x] = input[i];
  }
  const test::Resource resource;
  const auto spread = MakeInput(resource, s.inputs, canvas_size, canvas_size, std::move(canvas));
  Run(state, layer, s, [&](ZEMBuffFp32&, ZEMBuffFp32& out, int oc, int y, int x) {
    // Stride 1, since the spreading has applied the real one already. The weights are those held
    // by the layer's inner convolution, not the vector that Load returns.
    Convolve(s, 1, layer.conv()->weight(), Buff(*spread), out, oc, y, x);
  });
}

void Pooling(benchmark::State& state, const Shape& s, bool average) {
  ZEMPooling layer;
  std::list<std::string> tokens = {average ? "1" : "0", std::to_string(s.kernel),
                                   std::to_string(s.stride), "0", "0"};
  layer.LoadParam(tokens, true);
  Run(state, layer, s, [&](ZEMBuffFp32& in, ZEMBuffFp32& out, int ch, int y, int x) {
    // The maximum starts at the lowest finite float, so that negative values can win too; FLT_MIN
    // wouldn't do, as it is positive.
    At(out, ch, y, x) = average ? 0 : -FLT_MAX;
    for (int ky = 0; ky < s.kernel; ++ky) {
      for (int kx = 0; kx < s.kernel; ++kx) {
        const float value = At(in, ch, y * s.stride + ky, x * s.stride + kx);
        if (average) {
          At(out, ch, y, x) += value;
        } else if (value > At(out, ch, y, x)) {
          At(out, ch, y, x) = value;
        }
      }
    }
    // Dividing by the full area is right because there is no border: every window lies wholly
    // inside the input.
    if (average) At(out, ch, y, x) /= static_cast<float>(s.kernel * s.kernel);
  });
}

const bool g_registered = [] {
  // The sizes make up for the missing border: 130 - 3 + 1 = 128 outputs at stride 1, and (129 - 3)
  // / 2 + 1 = 64 at stride 2.
  const struct {
    const char* name;
    Shape shape;  // inputs, outputs, size, kernel, stride, group
  } convolutions[] = {
      {"Convolution/3x3", {32, 32, 130, 3, 1, 1}},
      {"Convolution/3x3_stride_2", {32, 64, 129, 3, 2, 1}},
      {"Convolution/3x3_small", {256, 256, 9, 3, 1, 1}},
      {"Convolution/1x1", {64, 64, 64, 1, 1, 1}},
      {"Convolution/depthwise", {64, 64, 130, 3, 1, 64}},
      {"Convolution/depthwise_stride_2", {64, 64, 129, 3, 2, 64}},
  };
  for (const auto& row : convolutions) {
    // The library keeps its own copy of the name and the shape, so the table may go away when this
    // lambda returns.
    benchmark::RegisterBenchmark(row.name, Convolution, row.shape)->Unit(benchmark::kMillisecond);
  }
  const struct {
    const char* name;
    Shape shape;
  } deconvolutions[] = {
      {"Deconvolution/4x4_stride_2", {32, 32, 64, 4, 2, 1}},
      {"Deconvolution/3x3_stride_2", {32, 32, 64, 3, 2, 1}},
      {"Deconvolution/2x2_stride_2", {32, 32, 64, 2, 2, 1}},
      {"Deconvolution/3x3_stride_1", {32, 32, 128, 3, 1, 1}},
      {"Deconvolution/depthwise_4x4_stride_2", {64, 64, 64, 4, 2, 64}},
  };
  for (const auto& row : deconvolutions) {
    benchmark::RegisterBenchmark(row.name, Deconvolution, row.shape)->Unit(benchmark::kMillisecond);
  }
  const struct {
    const char* name;
    Shape shape;
    bool average;
  } poolings[] = {
      {"Pooling/max_2x2", {32, 32, 128, 2, 2, 1}, false},
      {"Pooling/max_3x3_stride_1", {32, 32, 128, 3, 1, 1}, false},
      {"Pooling/average_2x2", {32, 32, 128, 2, 2, 1}, true},
  };
  for (const auto& row : poolings) {
    benchmark::RegisterBenchmark(row.name, Pooling, row.shape, row.average)
        ->Unit(benchmark::kMillisecond);
  }
  return true;
}();

}  // namespace
}  // namespace zem::bench
