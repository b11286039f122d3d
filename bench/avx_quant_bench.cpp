// The vector forms of quantised layers: convolutions against oneDNN and the AVX convolution, the
// others against the plain layers.

#include <optional>
#include <random>

#include "bench/conv_shapes.h"

namespace zem::bench {
namespace {

constexpr ZEMRunningMode_ kInt8 = ZEMRUNNINGMODE_AVX2_INT8;
constexpr ZEMRunningMode_ kWeights = ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32;
constexpr ZEMRunningMode_ kUint8 = ZEMRUNNINGMODE_QAT_AVX2_UINT8;

// The instructions a race is held to. It decides which of our modes are ruled out, which processor
// check applies and what oneDNN is asked for, so that the two sides stay comparable.
enum class Road { kAvx2, kVnni, kAvx512Vnni };

// Codes within +-`most`, unless that is 0.
Layer::Setup CodesOf(const ConvShape& s, int most = 0) {
  Layer::Setup setup = SetupOf("Convolution", s, s.kernel / 2);
  // The default seed gives the same codes on each run, so timings of different runs use equal
  // weights.
  std::mt19937 random;
  // For most = 64 the remainder is 0 to 128, which becomes -64 to 64. The subtraction is unsigned
  // and wraps for small remainders, but the cast keeps the low byte: 0 ends as 0xC0, which is -64.
  // With most = 0 the file stays empty.
  for (int64_t i = 0; most > 0 && i < setup.weights; ++i)
    setup.file += static_cast<char>(random() % (2 * most + 1) - most);
  return setup;
}

void RaceConvolution(benchmark::State& state, ZEMRunningMode_ mode, const ConvShape& s, Road road,
                     int most) {
  // The guards are optional so that a road can leave them out, yet they live until the function
  // returns and thus cover both building and running the layers.
  std::optional<test::RuledOut> eight_lanes;
  std::optional<test::WithoutVnni> no_dot_products;
  if (road != Road::kAvx512Vnni)
    eight_lanes.emplace(std::initializer_list<int>{ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32});
  if (road == Road::kAvx2) no_dot_products.emplace();
  // The AVX2 road needs no check, as it does without dot products. The others must stop here,
  // before a layer is built.
  if (road != Road::kAvx2 && !(road == Road::kVnni ? UseAvxVnni() : UseAvx512Vnni()))
    return state.SkipWithError("the processor lacks these dot products");
  OneDnn::Require(road == Road::kAvx2   ? OneDnn::Isa::kAvx2
                  : road == Road::kVnni ? OneDnn::Isa::kAvxVnni
                                        : OneDnn::Isa::kAvx512);
  // Only the quantised layer gets the limited codes; the float layer is built from the same shape
  // with no codes in its file.
  Layer codes(mode, CodesOf(s, most));
  Layer floats(ZEMRUNNINGMODE_AVX, CodesOf(s));
  Race(state, [&] { codes.Run(); },
       {{"onednn", OneDnn::Convolution(s, mode == kInt8 ? OneDnn::Type::s8 : OneDnn::Type::u8)},
        {"onednn_fp32", OneDnn::Convolution(s)},
        {"avx_fp32", [&] { floats.Run(); }}});
}

// A dilation of 2 sends the AVX convolution to its dense routine.
void RaceInt8Weights(benchmark::State& state, const ConvShape& s) {
  const test::WithoutFma apart;
  Layer::Setup setup = CodesOf(s, 127);
  setup.type = "ConvolutionDilated";
  // The kernel, padding and dilation are fixed here whatever the shape says, so callers should
  // pass 3x3 shapes. A 3x3 kernel dilated by 2 spans 5 pixels, and padding 2 keeps the size.
  setup.params =
      R"({"has_bias": 1, "kernel_h": 3, "kernel_w": 3, "pad_x": 2, "pad_y": 2, "dilate_x": 2,
                    "dilate_y": 2, "stride_h": 1, "stride_w": 1, "group": 1, "output_channel": )" +
      std::to_string(s.outputs) + R"(, "weight_data_size": )" +
      std::to_string(9 * s.inputs * s.outputs) + "}";
  // CodesOf makes one byte for each of the setup's weights, biases included. Cutting to 9 * inputs
  // * outputs leaves just the kernel's codes: 9216 of 9377 bytes for 32 to 32.
  setup.file.resize(9 * s.inputs * s.outputs);
  Layer codes(kWeights, setup);
  setup.file.clear();
  Layer floats(ZEMRUNNINGMODE_AVX, setup);
  Race(state, [&] { codes.Run(); }, {{"dense", [&] { floats.Run(); }}});
}

// Both layers are built inside the row, so registering it costs no weights or buffers.
void AddLayerRow(const std::string& name, ZEMRunningMode_ mode, const Layer::Setup& setup,
                 ZEMRunningMode_ plain_mode = ZEMRUNNINGMODE_C) {
  AddRow("AvxQuant/" + name, [=](benchmark::State& state) {
    Layer vector(mode, setup);
    Layer plain(plain_mode, setup);
    Race(state, [&] { vector.Run(); }, {{"plain", [&] { plain.Run(); }}});
  });
}

const bool g_added = [] {
  constexpr ConvShape kLayers[] = {
      {64, 64, 56, 56, 3},     {128, 128, 28, 28, 3}, {32, 32, 112, 112, 3},
      {64, 64, 56, 56, 1},     {128, 128, 28, 28, 1}, {32, 64, 112, 112, 3, 2},
      {3, 32, 224, 224, 3, 2}, {32, 32, 56, 56, 5},   {64, 64, 56, 56, 3, 1, 64}};
  const std::pair<std::string, Road> roads[] = {
      {"vs_avx2", Road::kAvx2}, {"vs_avx_vnni", Road::kVnni}, {"avx512", Road::kAvx512Vnni}};
  for (const auto& [name, road] : roads) {
    for (const auto& [format, mode, most] :
         {std::tuple{"int8", kInt8, 0}, {"uint8", kUint8, 64}, {"uint8_full", kUint8, 127}}) {
      for (const ConvShape& s : kLayers) {
        // Grouped shapes have no uint8 row, and the full range is timed on the first shape alone.
        // The address test works because s is a reference into kLayers.
        if ((s.group > 1 && mode == kUint8) || (most == 127 && &s != kLayers)) continue;
        // The bindings and the shape are copied into the row, which runs long after these loops
        // have ended.
        AddRow("AvxQuant/" + name + "/" + format + "/" + NameOf(s),
               [=, road = road, mode = mode, most = most](benchmark::State& state) {
                 RaceConvolution(state, mode, s, road, most);
               });
      }
    }
  }
  for (const ConvShape s : {ConvShape{32, 32, 56, 56, 3}, {128, 128, 14, 14, 3}}) {
    AddRow("AvxQuant/weights/" + NameOf(s),
           [=](benchmark::State& state) { RaceInt8Weights(state, s); });
  }
  for (const auto& [name, mode] :
       {std::pair<std::string, ZEMRunningMode_>{"int8", kInt8}, {"weights", kWeights}}) {
    for (const int size : {64, 256}) {
      const std::string text = std::to_string(size), twice = text + " " + text;
      // An LSTM has four gates, each with weights for the input and the state and two biases per
      // unit: for 64 units, 4 * 64 * (64 + 64 + 2) = 33280. The GRU below gets the same number.
      const int64_t weights = 8 * (size + 1) * size;
      AddLayerRow(name + "/lstm/" + text, mode,
                  {"LSTM", twice + " 1", {{1, 20, 1, size}}, weights});
      if (mode != kWeights) continue;
      AddLayerRow(name + "/gru/" + text, mode,
                  {"GRU",
                   R"({"num_input": )" + text + R"(, "num_output": )" + text + "}",
                   {{1, 20, 1, size}},
                   weights});
    }
    for (const int rows : {1, 16}) {
      // 512 * 512 weights and 512 biases make 513 * 512.
      AddLayerRow(name + "/linear/" + std::to_string(rows), mode,
                  {"Linear", "512 512", {{1, rows, 1, 512}}, 513 * 512});
    }
  }
  const ZEMBlobDimension_ dim = {1, 32, 64, 64};
  // These rows name a quantised C mode as the plain side, in place of the default
  // ZEMRUNNINGMODE_C.
  AddLayerRow("uint8/sum", kUint8, {"Eltwise", "1 0", {dim, dim}}, ZEMRUNNINGMODE_QAT_C_UINT8);
  AddLayerRow("uint8/pooling", kUint8, {"Pooling", "0 2 2 0 0", {dim}}, ZEMRUNNINGMODE_QAT_C_UINT8);
  AddLayerRow("uint8/shuffle", kUint8, {"PixelShuffle", "2", {{1, 12, 64, 64}}},
              ZEMRUNNINGMODE_QAT_C_UINT8);
  return true;
}();

}  // namespace
}  // namespace zem::bench
