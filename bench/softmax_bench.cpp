/*
 * Adds benchmark rows for softmax: the AVX layer with two sets of parameters, and the AVX2 kernel
 * for packed channels against its plain counterpart. Registration only stores lambdas; the buffers
 * of a packed row are made when that row runs.
 */
#include <cmath>

#include "bench/layer_race.h"
#include "layers/avx/kernels/softmax.h"
#include "layers/cpu/softmax_channels.h"

namespace zem::bench {
namespace {

// The width is left out: {1, 64, 112, 112} gives "/64x112".
std::string SizeOf(const ZEMBlobDimension_& dim) {
  return "/" + std::to_string(dim.c) + "x" + std::to_string(dim.h);
}

void AddLayerRows(const ZEMBlobDimension_& dim) {
  AddRow("Avx/Softmax" + SizeOf(dim), [=](benchmark::State& state) {
    RaceAvxLayer(state, {"Softmax", R"({"approximate": true})", {dim}});
  });
  AddRow("Avx/SoftmaxExact" + SizeOf(dim), [=](benchmark::State& state) {
    RaceAvxLayer(state, {"Softmax", "0 0 0", {dim}});
  });
}

// As the OpenVINO engine hands its outputs over.
void AddPackedRow(const ZEMBlobDimension_& dim) {
  AddRow("SoftmaxChannelsAVX2" + SizeOf(dim), [=](benchmark::State& state) {
    // Has to come before the race, which would otherwise run instructions that this processor
    // doesn't know.
    if (!UseAvx2()) return state.SkipWithError("the processor lacks AVX2");
    const int plane = dim.h * dim.w;
    std::vector<float> from(dim.c * plane), to(from.size()), row(plane);
    // Values between -5 and 5 keep the exponentials far from overflow: e^5 is about 148.
    for (size_t i = 0; i < from.size(); ++i) from[i] = 5 * std::sin(i);
    const ZEMBuffFp32Proxy in = PackedPlanes(from.data(), 1, dim.c, plane);
    const ZEMBuffFp32Proxy out = PackedPlanes(to.data(), 1, dim.c, plane);
    Race(state, [&] { SoftmaxChannelsAVX2(in, out); },
         {{"plain", [&] { SoftmaxChannels(in, out, row.data()); }}});
  });
}

const bool g_registered = [] {
  AddLayerRows({1, 32, 64, 64});
  AddLayerRows({1, 64, 112, 112});
  AddLayerRows({1, 1000, 1, 1});
  AddPackedRow({1, 21, 128, 128});
  AddPackedRow({1, 2, 256, 256});
  return true;
}();

}  // namespace
}  // namespace zem::bench
