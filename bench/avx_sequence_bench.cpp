/*
 * Adds rows for GRU, LSTM, linear, shuffle, statistics, mean and sound layers in AVX mode. GRU
 * alone gets a oneDNN peer, built by PeerGru for the same number of units and steps; the others go
 * through Add, which names a row by layer type and size. Parameters are mostly JSON text put
 * together with Sizes.
 */
#include "bench/layer_race.h"
#include "bench/onednn.h"

// Recurrent and fully connected layers, means, and the layers for sound.
namespace zem::bench {
namespace {

constexpr int kSteps = 20;

OneDnn PeerGru(int units) {
  using Tag = dnnl::memory::format_tag;
  const auto of = [](const dnnl::memory::dims& dims, Tag tag) {
    return dnnl::memory::desc(dims, OneDnn::Type::f32, tag);
  };
  const auto steps = of({kSteps, 1, units}, Tag::tnc);
  const auto state = of({1, 1, 1, units}, Tag::ldnc);
  // The order is layers, directions, inputs, gates, outputs. One description serves both input and
  // state weights because the two have the same width, and `any` lets oneDNN choose its layout.
  const auto weights = of({1, 1, units, 3, units}, Tag::any);
  // This is the linear-before-reset GRU, which has three gates but four bias vectors, hence the 4
  // in the bias shape.
  const dnnl::lbr_gru_forward::desc gru(
      dnnl::prop_kind::forward_inference, dnnl::rnn_direction::unidirectional_left2right, steps,
      state, weights, weights, of({1, 1, 4, units}, Tag::ldgo), steps, state);
  // The primitive comes with the list of arguments it takes, which must cover the inputs, weights,
  // bias and both outputs described above.
  return {dnnl::lbr_gru_forward::primitive_desc(gru, OneDnn::engine()),
          {DNNL_ARG_SRC_LAYER, DNNL_ARG_SRC_ITER, DNNL_ARG_WEIGHTS_LAYER, DNNL_ARG_WEIGHTS_ITER,
           DNNL_ARG_BIAS, DNNL_ARG_DST_LAYER, DNNL_ARG_DST_ITER}};
}

// Gives two JSON members without braces, so that calls can be joined with commas: prefix "fc3_"
// yields fc3_num_input and fc3_num_output.
std::string Sizes(const std::string& prefix, int inputs, int outputs) {
  return '"' + prefix + "num_input\": " + std::to_string(inputs) + ", \"" + prefix +
         "num_output\": " + std::to_string(outputs);
}

void Add(const std::string& name, const Layer::Setup& setup) {
  AddRow("Avx/" + setup.type + "/" + name,
         [=](benchmark::State& state) { RaceAvxLayer(state, setup); });
}

const bool g_registered = [] {
  for (const int units : {24, 64, 256, 512}) {
    const std::string size = std::to_string(units);
    const std::string json = "{" + Sizes("", units, units) + ", \"direction\": 1}";
    const ZEMBlobDimension_ steps = {1, kSteps, 1, units};
    // Enough for the LSTM's two matrices and two biases per gate, 33280 at 64 units. The linear
    // rows share the number, though units * (units + 1), or 4160, would fill their matrix and
    // bias.
    const int64_t weights = 8 * units * (units + 1);
    AddRow("Avx/GRU/" + size + "/vs_avx2", [=](benchmark::State& state) {
      OneDnn::Require(OneDnn::Isa::kAvx2);
      RaceAvxLayer(state, {"GRU", json, {steps}, weights}, {{"onednn", PeerGru(units)}});
    });
    // The smallest size is for the GRU race only.
    if (units == 24) continue;
    Add(size, {"LSTM", json, {steps}, weights});
    Add(size + "/1_row", {"Linear", json, {{1, 1, 1, units}}, weights});
    Add(size + "/16_rows", {"Linear", json, {{1, 16, 1, units}}, weights});
  }
  for (const ZEMBlobDimension_ dim : {ZEMBlobDimension_{1, 32, 64, 64}, {1, 64, 112, 112}}) {
    const std::string size = std::to_string(dim.c) + "x" + std::to_string(dim.h);
    Add(size, {"PixelShuffle", "2", {dim}});
    Add(size, {"WeightedStat", "", {dim, dim}, 0, 2});
    // With constant weights the layer takes one input instead of two.
    Add(size + "/constant", {"WeightedStat", R"({"const_w": true})", {dim}, 0, 2});
    // The text goes into the JSON array as it is, so "2,3" asks for a mean over two axes in one
    // call.
    for (const std::string axes : {"1", "2", "3", "2,3"}) {
      Add(size + "/axes_" + axes, {"ReduceMean", "{\"axes\": [" + axes + "]}", {dim}});
    }
  }
  Add("512", {"Spectrogram", "512 160", {{1, 1, 1, 16000}}, 512});
  // Six prefixed pairs of sizes share a single object, so the prefixes must differ.
  const std::string wave = "{" + Sizes("I_", 113, 128) + "," + Sizes("rnn1_", 128, 128) + "," +
                           Sizes("rnn2_", 160, 128) + "," + Sizes("fc1_", 160, 128) + "," +
                           Sizes("fc2_", 160, 128) + "," + Sizes("fc3_", 128, 256) + "}";
  Add("128", {"WaveRnn", wave, {{1, kSteps, 1, 80}, {1, kSteps, 1, 128}}, 400000});
  return true;
}();

}  // namespace
}  // namespace zem::bench
