#include "bench/layer_race.h"

namespace zem::bench {
namespace {

void AddRows(const ZEMBlobDimension_& dim) {
  AddRow("Avx/BilinearTwice/" + std::to_string(dim.c) + "x" + std::to_string(dim.h),
         [=](benchmark::State& state) {
           RaceAvxLayer(state, {"Bilinearupsampling", "2 0", {dim}});
         });
}

const bool g_registered = (AddRows({1, 32, 64, 64}), AddRows({1, 64, 112, 112}), true);

}  // namespace
}  // namespace zem::bench
