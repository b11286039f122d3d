// Layers on the software device.

#include "bench/layer_race.h"

namespace zem::bench {
namespace {

const bool g_rows = [] {
  const Layer::Setup bilinear = {"Bilinearupsampling", "2", {{1, 64, 256, 256}}};
  AddRow("Device/Bilinear/64x256x256", [=](benchmark::State& state) {
    Layer device(ZEMRUNNINGMODE_D3D_FP32, bilinear);
    Layer plain(ZEMRUNNINGMODE_C, bilinear);
    Race(state, [&] { device.Run(); }, {{"plain", [&] { plain.Run(); }}});
  });
  AddRow("Device/Bilinear/64x256x256/8_threads", [=](benchmark::State& state) {
    Layer::Setup on_eight = bilinear;
    on_eight.threads = 8;
    Layer eight(ZEMRUNNINGMODE_D3D_FP32, on_eight);
    Layer one(ZEMRUNNINGMODE_D3D_FP32, bilinear);
    Race(
        state, [&] { eight.Run(); }, {{"one_thread", [&] { one.Run(); }}}, Clock::kWall);
  });

  const ZEMBlobDimension_ dim = {1, 32, 64, 64};
  const Layer::Setup setups[] = {
      {"Bilinearupsampling", "2", {dim}}, {"HSigmoid", "", {dim}},    {"HSwish", "", {dim}},
      {"Power", "2 0.5 1", {dim}},        {"PReLU", "32", {dim}, 32}, {"ReLU", "0", {dim}},
      {"Scale", "32 1", {dim}, 64},       {"Sigmoid", "", {dim}},
  };
  for (const Layer::Setup& setup : setups) {
    for (const ZEMRunningMode_ mode : {ZEMRUNNINGMODE_D3D_FP32, ZEMRUNNINGMODE_D3D_FP16}) {
      AddRow("Device/" + setup.type + "/32x64x64/mode_" + std::to_string(mode),
             [=](benchmark::State& state) { RaceTwin(state, mode, setup); });
    }
  }

  const ZEMBlobDimension_ frame = {1, 3, 180, 320}, small = {1, 512, 7, 7};
  const std::pair<const char*, Layer::Setup> named[] = {
      {"2x32x64x64", {"Concat", "", {dim, dim}}},
      {"1+3+5+2x64x64",
       {"Concat", "", {{1, 1, 64, 64}, {1, 3, 64, 64}, {1, 5, 64, 64}, {1, 2, 64, 64}}}},
      {"sum/32x64x64", {"Eltwise", "1 0", {dim, dim}}},
      {"by_channel/32x64x64", {"Eltwise", "0 0", {dim, {1, 32, 1, 1}}}},
      {"by_pixel/32x64x64", {"Eltwise", "0 0", {dim, {1, 1, 64, 64}}}},
      {"5_to_20/32x64x64", {"Fetch", "5 16", {dim}}},
      {"32x64x64", {"GridSampler", "", {dim, {1, 2, 64, 64}}}},
      {"3x180x320", {"GridSampler", "", {frame, {1, 2, 180, 320}}}},
      {"w_and_h/32x64x64", {"Permute", "1 2 0", {dim}}},
      {"c_and_h/32x64x64", {"Permute", "2 0 1", {dim}}},
      {"c_and_w/32x64x64", {"Permute", "0 1 2", {dim}}},
      {"c_last/32x64x64", {"Permute", "0 2 1", {dim}}},
      {"2/32x64x64", {"PixelShuffle", "2", {dim}}},
      {"3/27x64x64", {"PixelShuffle", "3", {{1, 27, 64, 64}}}},
      {"32x64x64", {"Reshape", "128 16 -1", {dim}}},
      {"to_one_row/32x8x8", {"Reshape", "-1 1 1", {{1, 32, 8, 8}}}},
      {"to_channels/32x8x8", {"Reshape", "1 1 -1", {{1, 32, 8, 8}}}},
      {"32x64x64", {"Shuffle", "2", {dim}}},
      {"max2x2/32x64x64", {"Pooling", "0 2 2 0 0", {dim}}},
      {"max3x3s2/32x64x64", {"Pooling", "0 3 2 1 0", {dim}}},
      {"average3x3/32x64x64", {"Pooling", "1 3 1 1 0", {dim}}},
      {"global_max/32x64x64", {"Pooling", "0 0 0 0 1", {dim}}},
      {"global_average/512x7x7", {"Pooling", "1 0 0 0 1", {small}}},
      {"32x64x64", {"ReduceMean", "", {dim}}},
      {"1x1x512", {"Linear", "512 512", {{1, 1, 1, 512}}, 513 * 512}},
      {"32x64x64", {"Linear", "64 64", {dim}, 65 * 64}},
      {"32x64x64", {"Softmax", R"({"approximate": true})", {dim}}},
      {"2x180x320", {"Softmax", R"({"approximate": true})", {{1, 2, 180, 320}}}},
  };
  for (const auto& [name, setup] : named) {
    for (const auto mode : {ZEMRUNNINGMODE_D3D_TEX3D_FP32, ZEMRUNNINGMODE_D3D_TEX3D_FP16}) {
      AddRow("Device/" + setup.type + "/" + name + "/mode_" + std::to_string(mode),
             [mode, setup = setup](benchmark::State& state) { RaceTwin(state, mode, setup); });
    }
  }
  AddRow("Device/GridSampler/32x64x64/plain", [=](benchmark::State& state) {
    const Layer::Setup setup = {"GridSampler", "", {dim, {1, 2, 64, 64}}};
    Layer device(ZEMRUNNINGMODE_D3D_FP32, setup);
    Layer plain(ZEMRUNNINGMODE_C, setup);
    Race(state, [&] { device.Run(); }, {{"plain", [&] { plain.Run(); }}});
  });
  return true;
}();

}  // namespace
}  // namespace zem::bench
