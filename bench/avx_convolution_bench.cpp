/*
 * Races the AVX convolution with oneDNN and a composite layer with its own parts run in turn, and
 * gives deconvolutions and whole nets to shared helpers. Work happens in two stages: initialising
 * g_registered adds named rows at program start, and a row builds its layers only when the
 * benchmark runs it. Shapes are captured by value, so rows don't depend on the local arrays that
 * listed them.
 */
#include "bench/conv_shapes.h"
#include "bench/net_race.h"
#include "bench/onednn.h"
#include "layers/avx/conv_rules.h"
#include "zem/layers/avx/zemconvolution_avx.h"
#include "zem/layers/cpu/zemcomposite.h"

namespace zem::bench {
namespace {

// 8 lanes against oneDNN's 16.
void RaceConvolution(benchmark::State& state, const ConvShape& s) {
  OneDnn::Require(OneDnn::Isa::kAvx512);
  const Layer::Setup setup = SetupOf("Convolution", s, s.kernel / 2);
  RaceAvxLayer(state, setup, {{"onednn", OneDnn::Convolution(s)}});
  // A second, temporary layer is built just to read its geometry. The geometry is copied, since
  // the temporary is gone once this statement ends.
  const ConvGeometry geometry =
      static_cast<ZEMConvolutionAVX&>(Layer(ZEMRUNNINGMODE_AVX, setup).layer()).geometry();
  state.SetLabel(SelectConvAVXKernel(geometry, s.inputs, s.outputs, s.width)
                     .Name(geometry, false, ZEMDevInfo::IsSupportFMAInner()));
}

// Against its own inner layers, one after the other.
void RaceComposite(benchmark::State& state, const ConvShape& s) {
  const std::string channels = std::to_string(s.outputs);
  // ParamsOf ends in a space, so the extra values can follow directly: 64 outputs append "64 0 64
  // 1 0".
  Layer whole(ZEMRUNNINGMODE_AVX, SetupOf("ConvTorchBnScaleRelu", s, s.kernel / 2,
                                          channels + " 0 " + channels + " 1 0"));
  Race(state, [&] { whole.Run(); }, {{"layer_by_layer", [&] {
                                        // The qualified call bypasses virtual dispatch and runs
                                        // the base class's Forward on the same object, so both
                                        // sides share weights, inputs and outputs.
                                        static_cast<ZEMCompositeLayer&>(whole.layer())
                                            .ZEMCompositeLayer::Forward(
                                                whole.rt(), false, whole.inputs(), whole.outputs());
                                      }}});
}

bool AddRows() {
  constexpr ConvShape kLayers[] = {
      {64, 64, 56, 56, 3},           {64, 64, 64, 64, 3},
      {64, 64, 180, 320, 3},         {64, 32, 64, 64, 3},
      {32, 12, 64, 64, 3},           {64, 4, 64, 64, 3},
      {32, 32, 128, 128, 3},         {128, 128, 28, 28, 3},
      {256, 256, 14, 14, 3},         {64, 64, 64, 64, 5},
      {68, 64, 64, 64, 1},           {128, 64, 64, 64, 1},
      {3, 16, 208, 208, 3},          {3, 64, 64, 64, 3},
      {64, 64, 64, 64, 3, 2},        {32, 32, 104, 104, 3, 1, 32},
      {128, 128, 56, 56, 3, 1, 128}, {32, 32, 104, 104, 3, 2, 32},
      {128, 128, 56, 56, 3, 2, 128}, {128, 128, 5, 5, 3},
      {256, 256, 1, 1, 1},
  };
  for (const ConvShape& s : kLayers)
    AddRow("AvxConv/" + NameOf(s), [=](benchmark::State& state) { RaceConvolution(state, s); });
  // Picked by position: a 3x3, a 1x1 and a 32-group shape. Inserting a shape earlier in kLayers
  // changes the choice.
  for (const ConvShape& s : {kLayers[1], kLayers[11], kLayers[15]}) {
    AddRow("AvxComposite/" + NameOf(s), [=](benchmark::State& state) { RaceComposite(state, s); });
  }
  for (const ConvShape& s : {ConvShape{64, 32, 64, 64, 4, 2}, ConvShape{64, 32, 64, 64, 2, 2},
                             ConvShape{56, 3, 64, 64, 9, 3}}) {
    AddRow("AvxDeconv/" + NameOf(s), [=](benchmark::State& state) {
      // This padding makes the output exactly stride times the input: kernel 9, stride 3 and 64
      // pixels give pad 3 and 63 * 3 + 9 - 6 = 192.
      RaceAvxLayer(state, SetupOf("Deconvolution", s, (s.kernel - s.stride) / 2));
    });
  }
  AddNetRows("AvxNet", ZEMRUNNINGMODE_AVX, ZEMRUNNINGMODE_C);
  return true;
}

const bool g_registered = AddRows();

}  // namespace
}  // namespace zem::bench
