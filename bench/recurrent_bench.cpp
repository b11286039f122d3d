/*
 * Times a GRU and an LSTM layer over a sequence of 20 steps next to plain loops of the same
 * recurrence, and fails a row whose two results differ. One block of made-up weights serves both
 * sides: the loops read it through pointers, while the layer loads the same bytes from a stream.
 * Run builds the layer and its input, hands both sides to Compare and then checks what the last
 * run left behind. The rows are registered while the program's statics are initialized.
 */
#include <cmath>
#include <cstring>
#include <sstream>

#include <json/value.h>

#include "bench/compare.h"
#include "layers/cpu/activations.h"
#include "tests/resource_support.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/layers/cpu/zemgru.h"
#include "zem/layers/cpu/zemlstm.h"

// Recurrent layers against the loops that define them: one unit after another, each sum finished
// before the next one begins.
namespace zem::bench {
namespace {

constexpr int kSteps = 20;

struct Shape {
  int inputs, units;
};

// Weights in the order of the file.
struct Weights {
  // The 2 stands for the two biases of each unit. For a GRU of 24x24 that is 3 * 24 * (24 + 24 +
  // 2) = 3600 values: 1728 for the input, 1728 for the state and 72 for each kind of bias.
  Weights(int gates, const Shape& s)
      : values(gates * s.units * (s.inputs + s.units + 2)),
        input(values.data()),
        recurrent(input + gates * s.units * s.inputs),
        input_bias(recurrent + gates * s.units * s.units),
        recurrent_bias(input_bias + gates * s.units) {
    for (size_t i = 0; i < values.size(); ++i) {
      // Between -0.5 and 0.5 before the division, which keeps the sums moderate when there are
      // many units. For i = 1 and 64 units: 919 / 1000 - 0.5 = 0.419, and 0.419 / 8 is about
      // 0.052.
      values[i] = (static_cast<float>(i * 7919 % 1000) / 1000 - 0.5f) / std::sqrt(float(s.units));
    }
  }

  // Must stay the first member: members are initialized in this order, and the pointers below are
  // computed from its storage. In a copy they would still lead into the original.
  std::vector<float> values;
  const float* input;
  const float* recurrent;
  const float* input_bias;
  const float* recurrent_bias;
};

// Goes on from the sum it is given, so the caller decides where a bias enters. That changes the
// rounding, and the results are compared exactly.
float Add(float sum, const float* row, const float* x, int count) {
  for (int i = 0; i < count; ++i) sum += row[i] * x[i];
  return sum;
}

struct GruLoop {
  static constexpr int kGates = 3;

  void Step(const Shape& s, const Weights& w, const float* x, float* out) {
    const int n = s.units;
    for (int gate = 0; gate < 2; ++gate) {
      for (int i = gate * n; i < (gate + 1) * n; ++i) {
        // Both biases come first here, while the candidate below starts each of its two sums with
        // its own bias.
        float sum = w.input_bias[i] + w.recurrent_bias[i];
        sum = Add(sum, w.input + i * s.inputs, x, s.inputs);
        gates[i] = Sigmoid(Add(sum, w.recurrent + i * n, state.data(), n));
      }
    }
    for (int i = 0; i < n; ++i) {
      const int row = 2 * n + i;
      // Two separate sums, because the first gate scales only the part that comes from the state,
      // its bias included.
      const float seen = Add(w.input_bias[row], w.input + row * s.inputs, x, s.inputs);
      const float kept = Add(w.recurrent_bias[row], w.recurrent + row * n, state.data(), n);
      // This is tanh written with exp: for a sum of 0 it gives 2 / (1 + 1) - 1 = 0. It may round
      // differently from std::tanh.
      gates[row] = 2 / (std::exp((gates[i] * kept + seen) * -2) + 1) - 1;
    }
    // The state may change only now, since the loops above read all of it for each unit. A second
    // gate of 1 keeps the old value, and 0 takes the candidate.
    for (int i = 0; i < n; ++i) {
      state[i] = (1 - gates[n + i]) * gates[2 * n + i] + gates[n + i] * state[i];
    }
    std::memcpy(out, state.data(), n * sizeof(float));
  }

  std::vector<float> gates, state;
};

struct LstmLoop {
  static constexpr int kGates = 4;

  void Step(const Shape& s, const Weights& w, const float* x, float* out) {
    const int n = s.units;
    for (int i = 0; i < n; ++i) {
      float sums[kGates];
      for (int gate = 0; gate < kGates; ++gate) {
        const int row = gate * n + i;
        const float seen = Add(w.input_bias[row], w.input + row * s.inputs, x, s.inputs);
        sums[gate] = Add(seen, w.recurrent + row * n, state.data(), n) + w.recurrent_bias[row];
      }
      // The first n entries carry the cells from one step to the next, so they must be zeroed
      // before a new sequence but not between steps.
      float& cell = gates[i];
      cell = Sigmoid(sums[0]) * std::tanh(sums[2]) + Sigmoid(sums[1]) * cell;
      out[i] = std::tanh(cell) * Sigmoid(sums[3]);
    }
    // Copied after the loop, because the sums of later units still need the whole previous state.
    std::memcpy(state.data(), out, n * sizeof(float));
  }

  std::vector<float> gates, state;
};

// Runs the layer and the loop side by side; they must agree to the last bit.
template <class Layer, class Loop>
void Run(benchmark::State& state, Shape s) {
  const Weights weights(Loop::kGates, s);
  Json::Value json;
  json["layer_param"]["num_input"] = s.inputs;
  json["layer_param"]["num_output"] = s.units;
  json["layer_param"]["direction"] = 1;
  Layer layer;
  layer.LoadParamJson(json, true);
  std::istringstream file(std::string(reinterpret_cast<const char*>(weights.values.data()),
                                      weights.values.size() * sizeof(float)));
  layer.LoadBin(file);

  const test::Resource resource;
  const auto input = test::MakeTensor(1, kSteps, 1, s.inputs);
  std::vector<float> x(kSteps * s.inputs);
  for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<float>(i * 31 % 17) / 8 - 1;
  input->SyncFromCustomBuff(resource.rt(), ZEM_FP32, ZEM_FP32, x.data());
  ZEMLayer::Tensors inputs = {input};
  ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
  std::vector<float> expected(kSteps * s.units);
  Loop loop;
  Compare(
      state,
      [&] {
        layer.ClearCalcCache();
        layer.Forward(resource.rt(), false, inputs, outputs);
      },
      [&] {
        // Every run starts from zeros, so repeated runs write the same `expected` and the last one
        // can be compared after the timing.
        loop.state.assign(s.units, 0);
        loop.gates.assign(Loop::kGates * s.units, 0);
        for (int t = 0; t < kSteps; ++t) {
          loop.Step(s, weights, &x[t * s.inputs], &expected[t * s.units]);
        }
      });
  std::vector<float> result(expected.size());
  outputs[0]->SyncToCustomBuff(resource.rt(), ZEM_FP32, result.data());
  // Elements are compared with ==, so a NaN on either side counts as a difference too.
  if (result != expected) state.SkipWithError("not the same");
}

const bool g_registered = [] {
  for (const Shape s : {Shape{24, 24}, Shape{64, 64}, Shape{512, 512}}) {
    const std::string size = std::to_string(s.inputs) + "x" + std::to_string(s.units);
    benchmark::RegisterBenchmark(("GRU/" + size).c_str(), Run<ZEMGRU, GruLoop>, s);
    benchmark::RegisterBenchmark(("LSTM/" + size).c_str(), Run<ZEMLstm, LstmLoop>, s);
  }
  return true;
}();

}  // namespace
}  // namespace zem::bench
