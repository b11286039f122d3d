/*
 * Adds rows for layers that work value by value, plus a few simple ones such as image fusion and
 * nearest upsampling. Activations with a oneDNN counterpart go through with_peer; the others are
 * listed as setups and raced without a peer given here. Both groups are registered once for each
 * of two blob sizes.
 */
#include "bench/layer_race.h"
#include "bench/onednn.h"

namespace zem::bench {
namespace {

void AddRows(const ZEMBlobDimension_& dim) {
  const std::string size = "/" + std::to_string(dim.c) + "x" + std::to_string(dim.h);
  // The row copies the two pointers, not the text behind them, so type and params must be string
  // literals or live as long as the program.
  const auto with_peer = [&](const char* type, const char* params, dnnl::algorithm formula,
                             float alpha = 0) {
    AddRow(std::string("Avx/") + type + size + "/vs_avx2", [=](benchmark::State& state) {
      OneDnn::Require(OneDnn::Isa::kAvx2);
      RaceAvxLayer(state, {type, params, {dim}},
                   {{"onednn", OneDnn::Eltwise(formula, dim, alpha)}});
    });
  };
  // The last argument repeats the ELU parameter, so that both sides compute the same curve.
  with_peer("ELU", "1", dnnl::algorithm::eltwise_elu, 1);
  with_peer("HSwish", "", dnnl::algorithm::eltwise_hardswish);
  with_peer("ReLU", "0", dnnl::algorithm::eltwise_relu);
  with_peer("Sigmoid", "", dnnl::algorithm::eltwise_logistic);
  with_peer("Tanh", "0 0 0", dnnl::algorithm::eltwise_tanh);

  const std::string channels = std::to_string(dim.c);
  const int total = dim.c * dim.h * dim.w;
  // Four times the size each way: a 64x64 blob gives pictures of 3x256x256 and a one-channel mask
  // of 256x256.
  const ZEMBlobDimension_ picture = {1, 3, 4 * dim.h, 4 * dim.w},
                          mask = {1, 1, picture.h, picture.w};
  const std::pair<std::string, Layer::Setup> rows[] = {
      {"Cosine", {"ESF", "0", {dim}}},
      {"Sine", {"ESF", "1", {dim}}},
      {"Arctangent", {"ESF", "2", {dim}}},
      {"Logarithm", {"ESF", "3", {dim}}},
      {"TanhOfColumns", {"Tanh", "0 0 0", {{1, dim.c, dim.h, 1}}}},
      {"Clip", {"Clip", "0 6", {dim}}},
      {"PReLU", {"PReLU", channels, {dim}, dim.c}},
      {"Scale", {"Scale", channels + " 1", {dim}, 2 * dim.c}},
      {"Sum", {"Eltwise", "1 0", {dim, dim}}},
      {"ProductByChannel", {"Eltwise", "0 0", {dim, {1, dim.c, 1, 1}}}},
      {"Fma", {"Fma", "{\"total\":" + std::to_string(total) + "}", {dim}, 2 * total}},
      {"CplxBN",
       {"CplxBN", "{\"middle_num\":" + std::to_string(dim.c / 2) + "}", {dim}, 3 * dim.c}},
      {"ImgFusion", {"ImgFusion", "", {picture, picture, mask}}},
      {"NearestTwice", {"NearestUnsampling", "2", {dim}}},
  };
  for (const auto& row : rows) {
    // The setup is copied into the row because the array is gone when the row runs.
    AddRow("Avx/" + row.first + size,
           [setup = row.second](benchmark::State& state) { RaceAvxLayer(state, setup); });
  }
}

// The comma operator runs both calls in order and leaves true as the value.
const bool g_registered = (AddRows({1, 32, 64, 64}), AddRows({1, 64, 112, 112}), true);

}  // namespace
}  // namespace zem::bench
