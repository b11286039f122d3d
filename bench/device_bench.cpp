// Layers on the software device.

#include "bench/layer_race.h"

namespace zem::bench {
namespace {

// Follows the mode to the tensor format the device works in; a mode other than the fp16 one falls
// through to fp32.
constexpr ZEMDataType_ TypeOf(ZEMRunningMode_ mode) {
  return mode == ZEMRUNNINGMODE_D3D_FP16 ? ZEM_D3D_FP16 : ZEM_D3D_FP32;
}

// What a layer costs that the device doesn't support: its twin, and the conversions around it.
void RaceTwin(benchmark::State& state, ZEMRunningMode_ mode, const Layer::Setup& setup) {
  Layer device(mode, setup);
  Layer twin(ZEMRUNNINGMODE_AVX, setup);
  ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
  const auto through_twin = [&] {
    // Declares the device's form of each input current again before each pass. Otherwise a float
    // form made by an earlier pass could be reused, and the conversion would drop out of the time.
    for (const auto& input : device.inputs()) input->MarkValid(TypeOf(mode));
    twin.layer().Forward(device.rt(), false, device.inputs(), outputs);
    // Brings the twin's result back into the device's type, the second of the two conversions
    // being timed.
    outputs[0]->GenerateData(device.rt(), TypeOf(mode), true, false);
  };
  Race(state, [&] { device.Run(); }, {{"twin_and_conversions", through_twin}});
}

// The initializer runs before main and registers the rows. They run much later, so each one
// captures its setup by value.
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
    // The work is spread over eight threads, and the calling thread's own clock would miss the
    // other seven.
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
      // Eight setups in two modes make 16 rows, and the mode's number keeps their names apart.
      AddRow("Device/" + setup.type + "/32x64x64/mode_" + std::to_string(mode),
             [=](benchmark::State& state) { RaceTwin(state, mode, setup); });
    }
  }
  return true;
}();

}  // namespace
}  // namespace zem::bench
