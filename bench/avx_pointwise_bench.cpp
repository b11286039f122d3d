#include "bench/layer_race.h"
#include "bench/onednn.h"

namespace zem::bench {
namespace {

const bool g_registered = [] {
  for (const ZEMBlobDimension_ dim : {ZEMBlobDimension_{1, 32, 64, 64}, {1, 64, 112, 112}}) {
    const std::string size = std::to_string(dim.c) + "x" + std::to_string(dim.h);
    AddRow("Avx/ELU/" + size + "/vs_avx2", [=](benchmark::State& state) {
      OneDnn::Require(OneDnn::Isa::kAvx2);
      RaceAvxLayer(state, {"ELU", "1", {dim}},
                   {{"onednn", OneDnn::Eltwise(dnnl::algorithm::eltwise_elu, dim, 1)}});
    });
  }
  return true;
}();

}  // namespace
}  // namespace zem::bench
