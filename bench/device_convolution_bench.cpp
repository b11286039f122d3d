// The device's convolutions against the same routines on planes, and the layers around them.

#include <optional>

#include "bench/conv_shapes.h"
#include "bench/layer_loop.h"
#include "bench/net_race.h"
#include "layers/avx/conv_rows.h"
#include "layers/avx/kernels/kernel_sets.h"

namespace zem::bench {
namespace {

constexpr ZEMRunningMode_ kModes[] = {ZEMRUNNINGMODE_D3D_FP32, ZEMRUNNINGMODE_D3D_FP16};

// Mode 2's routines without its tile filters, with as many lanes.
void RacePlanes(benchmark::State& state, ZEMRunningMode_ mode, const ConvShape& s, int lanes) {
  // For odd kernels this keeps height and width at stride 1: a kernel of 3 pads by 1, 5 by 2 and 1
  // by 0.
  const int pad = s.kernel / 2;
  const Layer::Setup setup = SetupOf("Convolution", s, pad);
  Layer device(mode, setup);
  Layer planes(ZEMRUNNINGMODE_AVX, setup);
  // An optional lets the ruling-out start only for 8 lanes and still last until the function
  // returns, through the kernel lookups and the race below.
  std::optional<test::RuledOut> eight_lanes;
  if (lanes == 8)
    eight_lanes.emplace(std::initializer_list<int>{ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32});
  // On a processor that can't give the asked width, the row ends here: AddRow catches the
  // exception and reports the row as skipped instead of timing another width under this name.
  if (!UseAvx2() || GetKernels<ConvKernels>().lanes != lanes)
    throw std::runtime_error("no such lanes");

  const ConvGeometry geometry = {s.kernel, s.kernel, s.stride, s.stride, pad, pad, 1, 1, s.group};
  // The same generated values that Layer puts in its file, so both sides convolve with equal
  // weights.
  const auto weights = std::make_shared<std::vector<float>>(Values(setup.weights));
  ConvForms forms;
  forms.MakeFrom({{weights, weights->data()},
                  nullptr,
                  s.inputs,
                  s.outputs,
                  geometry,
                  &GetKernels<ConvKernels>()});
  // Holds the address of forms and a bare pointer to the runtime, so forms and planes must both
  // outlive the race.
  const ConvAVXState conv = {geometry, &forms, planes.rt().get(), 1};
  // Chosen once, outside the timed lambda, by the same classification of geometry and channels
  // that the routines offer.
  const bool dense = ConvRows::KindOf(geometry, s.inputs, s.outputs) == ConvRows::kColumns;
  const ZEMBuffFp32Proxy in = Fp32View(Buff(*planes.inputs()[0]));
  // The output already has its shape and memory because Layer's constructor runs the layer once.
  // The rival writes straight into it.
  const ZEMBuffFp32Proxy out = Fp32View(Buff(*planes.outputs()[0]));
  Race(state, [&] { device.Run(); },
       {{"planes", [&] { (dense ? ConvInStrips : ConvInRows)(in, out, conv); }}});
}

const bool g_rows = [] {
  // The order is inputs, outputs, the two picture sides, kernel, stride and group; short entries
  // leave the last ones to ConvShape's defaults. A group equal to the channel count filters each
  // channel alone.
  constexpr ConvShape kLayers[] = {
      {64, 64, 56, 56, 3},          {32, 32, 128, 128, 3},        {128, 128, 28, 28, 3},
      {3, 16, 208, 208, 3},         {64, 64, 64, 64, 3, 2},       {68, 64, 64, 64, 1},
      {128, 128, 56, 56, 1},        {32, 32, 104, 104, 3, 1, 32}, {128, 128, 56, 56, 3, 1, 128},
      {32, 32, 104, 104, 3, 2, 32}, {64, 64, 56, 56, 5, 1, 64},   {64, 64, 56, 56, 5, 2, 64},
  };
  // In the MBMSBlock entry 288 is 32 filters of 3x3 and 800 is 32 filters of 5x5, one channel
  // each. The 2000 floats given as its file cover both.
  const std::pair<std::string, Layer::Setup> others[] = {
      {"Deconvolution/4x4_s2/64to32/64x64", SetupOf("Deconvolution", {64, 32, 64, 64, 4, 2}, 1)},
      {"Deconvolution/2x2_s2/64to32/64x64", SetupOf("Deconvolution", {64, 32, 64, 64, 2, 2}, 0)},
      {"Deconvolution/9x9_s3/56to3/64x64", SetupOf("Deconvolution", {56, 3, 64, 64, 9, 3}, 3)},
      {"Deconvolution/3x3_s2/32to32/64x64", SetupOf("Deconvolution", {32, 32, 64, 64, 3, 2}, 1)},
      {"Deconvolution/4x4dw_s2/32/64x64", SetupOf("Deconvolution", {32, 32, 64, 64, 4, 2, 32}, 1)},
      {"ConvTorchBnScaleRelu/1x1/64to64/64x64",
       SetupOf("ConvTorchBnScaleRelu", {64, 64, 64, 64, 1}, 0, "64 0 64 1 0")},
      {"InstanceNorm/32x64x64", {"InstanceNorm", "", {{1, 32, 64, 64}}}},
      {"MBMSBlock/32x64x64",
       {"MBMSBlock",
        R"({"output_channel": 32, "kernel": 3, "stride": 1, "pad": 1, "has_bias": 1, "group": 32,
            "weight_data_size": 288, "num_slope": 32, "M_output_channel": 32, "M_kernel": 5,
            "M_stride": 1, "M_pad": 2, "M_has_bias": 1, "M_group": 32, "M_weight_data_size": 800,
            "M_num_slope": 32})",
        {{1, 32, 64, 64}},
        2000}},
  };
  for (const ZEMRunningMode_ mode : kModes) {
    const std::string in_mode = "/mode_" + std::to_string(mode);
    for (const int lanes : {8, 16}) {
      for (const ConvShape& s : kLayers) {
        // Twelve shapes, two widths and two modes make 48 rows. The capture copies the shape, mode
        // and lanes, as the loop variables are gone when the row runs.
        AddRow("DeviceConv/" + NameOf(s) + in_mode + "/lanes_" + std::to_string(lanes),
               [=](benchmark::State& state) { RacePlanes(state, mode, s, lanes); });
      }
    }
    for (const auto& row : others) {
      AddRow("DeviceConv/" + row.first + in_mode,
             [=](benchmark::State& state) { RaceTwin(state, mode, row.second); });
    }
  }
  AddRow("DeviceConv/3x3_s1/64to64/128x128/8_threads", [](benchmark::State& state) {
    Layer::Setup setup = SetupOf("Convolution", {64, 64, 128, 128, 3}, 1);
    Layer one(ZEMRUNNINGMODE_D3D_FP32, setup);
    // Must follow the construction of the first layer: a Layer reads its thread count when it is
    // built, and a later change to the setup doesn't reach it.
    setup.threads = 8;
    Layer eight(ZEMRUNNINGMODE_D3D_FP32, setup);
    Race(
        state, [&] { eight.Run(); }, {{"one_thread", [&] { one.Run(); }}}, Clock::kWall);
  });
  AddNetRows("DeviceNet", ZEMRUNNINGMODE_D3D_FP32, ZEMRUNNINGMODE_AVX);
  return true;
}();

}  // namespace
}  // namespace zem::bench
