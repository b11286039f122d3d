// Quantised layers in baseline instructions against the plain fp32 layers, and the conversions'
// kernels against their plain loops.

#include "bench/compare.h"
#include "bench/layer_race.h"
#include "layers/quant/codes.h"
#include "tests/resource_support.h"
#include "zem/layers/quant/zemquantize.h"

namespace zem::bench {
namespace {

void AddLayerRow(const std::string& name, ZEMRunningMode_ mode, const Layer::Setup& setup) {
  AddRow("Quant/" + name, [=](benchmark::State& state) {
    // Made before both layers and kept until the row ends, so it covers their setup as well as
    // their runs.
    const test::RuledOut plain_roads({ZEMRUNNINGMODE_AVX});
    Layer quantised(mode, setup);
    Layer plain(ZEMRUNNINGMODE_C, setup);
    Race(state, [&] { quantised.Run(); }, {{"fp32", [&] { plain.Run(); }}});
  });
}

Layer::Setup Convolution(int from, int to, int size, int kernel, int stride = 1, int group = 1) {
  // Divides first, so the group must divide the inputs: 32 to 32 channels with 3x3 kernels in 32
  // groups make 1 * 32 * 9 = 288 weights.
  const int weights = from / group * to * kernel * kernel;
  std::string params;
  for (const int number : {to, kernel, stride, kernel / 2, 1, group, weights})
    params += std::to_string(number) + " ";
  // The values are the weights, a bias for each output and one more float in front: 288 + 32 + 1 =
  // 321 in that example.
  return {"Convolution", params, {{1, from, size, size}}, weights + to + 1};
}

// The configuration can't change between two runs of a race, so each side has a race of its own.
void AddKernelRow(const std::string& name,
                  std::function<void(const ZEMBuffFp32Proxy&, const ZEMBuffInt8Proxy&)> kernel) {
  AddRow("Quant/" + name, [=](benchmark::State& state) {
    const test::Resource resource;
    const auto tensor = test::MakeTensor(1, 4, 8, 224);
    std::vector<float> values(4 * 8 * 224);
    // Multiplying by 7919 scatters the values over -1 to about 0.95 without a random generator, so
    // the input is the same in each run.
    for (size_t i = 0; i < values.size(); ++i) values[i] = i * 7919 % 1000 / 512.0f - 1;
    tensor->SyncFromCustomBuff(resource.rt(), ZEM_FP32, ZEM_FP32, values.data());
    tensor->GenerateData(resource.rt(), ZEM_INT8, false, false);
    std::shared_ptr<ZEMBuff> floats;
    std::shared_ptr<ZEMBuff> codes;
    tensor->GetDataBuff(ZEM_FP32, floats);
    tensor->GetDataBuff(ZEM_INT8, codes);
    // Fills the codes before anything is timed, since the dequantize row reads them and doesn't
    // write them.
    Quantize(Fp32View(*floats), Int8View(*codes), 100);
    const auto run = [&] {
      // One pass covers 7168 values, too short to time well; twenty make it 143360.
      for (int i = 0; i < 20; ++i) kernel(Fp32View(*floats), Int8View(*codes));
    };
    double plain = 1e9;
    {
      // The braces end the guard before the second race, which must run with the instructions
      // allowed again. Both sides keep their best time.
      const test::RuledOut no_avx({ZEMRUNNINGMODE_AVX});
      for (int i = 0; i < 200; ++i) plain = std::min(plain, Seconds(run));
    }
    double best = 1e9;
    for (auto _ : state) best = std::min(best, Seconds(run));
    // Above 1 the fast kernel wins: 6 µs against 2 µs gives 3.
    state.counters["times_plain"] = plain / best;
  });
}

const bool g_added = [] {
  const std::pair<std::string, ZEMRunningMode_> modes[] = {
      {"int8", ZEMRUNNINGMODE_C_INT8},
      {"uint8", ZEMRUNNINGMODE_QAT_C_UINT8},
      {"weights", ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32}};
  for (const auto& [name, mode] : modes) {
    AddLayerRow(name + "/3x3_32", mode, Convolution(32, 32, 56, 3));
    AddLayerRow(name + "/3x3_128", mode, Convolution(128, 128, 14, 3));
    AddLayerRow(name + "/3x3_first", mode, Convolution(3, 16, 112, 3));
    AddLayerRow(name + "/3x3_stride2", mode, Convolution(32, 64, 56, 3, 2));
    AddLayerRow(name + "/1x1_64", mode, Convolution(64, 64, 56, 1));
    // The rows below are for the int8 and weights modes.
    if (name == "uint8") continue;
    AddLayerRow(name + "/depthwise", mode, Convolution(32, 32, 56, 3, 1, 32));
    AddLayerRow(name + "/linear", mode, {"Linear", "256 256", {{1, 4, 1, 256}}, 257 * 256});
    // The last number counts weights and biases: 257 * 256 is a 256 by 256 matrix with 256 biases.
    // The LSTM has four gates of 128 * (128 + 128 + 2), which is 8 * 129 * 128.
    AddLayerRow(name + "/lstm", mode, {"LSTM", "128 128 1", {{1, 16, 1, 128}}, 8 * 129 * 128});
  }
  AddLayerRow(
      "weights/gru", modes[2].second,
      {"GRU", R"({"num_input": 128, "num_output": 128})", {{1, 16, 1, 128}}, 6 * 129 * 128});
  AddLayerRow("int8/prelu", modes[0].second, {"PReLU", "32", {{1, 32, 56, 56}}, 32});
  AddKernelRow("quantize", [](auto& floats, auto& codes) { Quantize(floats, codes, 100); });
  AddKernelRow("dequantize", [](auto& floats, auto& codes) { Dequantize(codes, floats, 100); });
  // Reads the floats alone; the scale it finds is dropped.
  AddKernelRow("range", [](auto& floats, auto&) {
    float scale;
    StatisticsRange(floats, scale);
  });
  return true;
}();

}  // namespace
}  // namespace zem::bench
