#include "bench/layer_race.h"

namespace zem::bench {
namespace {

void AddRows(const ZEMBlobDimension_& dim) {
  AddRow("Avx/BilinearTwice/" + std::to_string(dim.c) + "x" + std::to_string(dim.h),
         [=](benchmark::State& state) {
           RaceAvxLayer(state, {"Bilinearupsampling", "2 0", {dim}});
         });
  for (int channels : {3, 64}) {
    const Layer::Setup setup = {
        "GridSampler", "", {{1, channels, dim.h, dim.w}, {1, 2, dim.h, dim.w}}};
    AddRow("Avx/GridSampler/" + std::to_string(channels) + "x" + std::to_string(dim.h),
           [=](benchmark::State& state) { RaceAvxLayer(state, setup); });
  }
}

const bool g_registered = (AddRows({1, 32, 64, 64}), AddRows({1, 64, 112, 112}), true);

}  // namespace
}  // namespace zem::bench
