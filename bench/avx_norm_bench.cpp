/*
 * Adds rows for normalisation and Einsum layers in AVX mode. AddRows walks a few blob sizes,
 * AddNorms and AddEinsums turn a size into layer parameters written as JSON text, and Add copies
 * the resulting setup into a row that runs later. Several JSON strings are built from shared
 * fragments, so their order of joining matters.
 */
#include "bench/layer_race.h"

namespace zem::bench {
namespace {

std::string NameOf(const ZEMBlobDimension_& dim) {
  return std::to_string(dim.c) + "x" + std::to_string(dim.h) + "x" + std::to_string(dim.w);
}

// The row is named after the first input alone, so setups that differ only in a later input need
// different names.
void Add(const std::string& name, const Layer::Setup& setup) {
  AddRow("Avx/" + name + "/" + NameOf(setup.inputs[0]),
         [=](benchmark::State& state) { RaceAvxLayer(state, setup); });
}

void AddNorms(const ZEMBlobDimension_& dim) {
  // The object is left open here; the tail that a layer appends must close it.
  const std::string channels = R"({"output_channel_cnt": )" + std::to_string(dim.c);
  Add("InstanceNorm",
      {"InstanceNorm", channels + R"(, "has_gamma": 1, "has_beta": 1})", {dim}, 2 * dim.c});
  Add("GroupNorm", {"GroupNorm", channels + R"(, "group": 8})", {dim}, 2 * dim.c});
  // The length must match the axes normalised: for 32x64x64, axis 2 gives 64 * 64 = 4096 and axis
  // 3 gives 64. The layer gets twice that many weights.
  const auto layer_norm = [&](int axis, int length) {
    return Layer::Setup{"LayerNorm",
                        R"({"elementwise_affine": true, "norm_axis": )" + std::to_string(axis) +
                            R"(, "param_length": )" + std::to_string(length) + "}",
                        {dim},
                        2 * length};
  };
  Add("LayerNormOfPlanes", layer_norm(2, dim.h * dim.w));
  Add("LayerNormOfRows", layer_norm(3, dim.w));
}

// The output has the first three axes of the first input, or a third one that the second gives.
void AddEinsums(const ZEMBlobDimension_& dim) {
  // This fragment closes the JSON object, so it has to come last.
  const std::string in_order = R"("transpose_ipt0": [0, 1, 2, 3], "transpose_ipt1": [0, 1, 2, 3]})";
  Add("EinsumDotProducts", {"Einsum",
                            R"({"out_axis_num": 3, "out_size_need_compare": [false, false, false],
      "out_size_info": [[0, 0], [0, 1], [0, 2]], "ipt0_map": [0, 1, 2, -1],
      "ipt1_map": [0, 1, 2, -1], )" +
                                in_order,
                            {dim, dim}});
  const std::string four_axes =
      R"({"out_axis_num": 4, "out_size_need_compare": [false, false, false, false], )";
  Add("EinsumProducts", {"Einsum",
                         four_axes + R"("out_size_info": [[0, 0], [0, 1], [0, 2], [0, 3]],
      "ipt0_map": [0, 1, 2, 3], "ipt1_map": [0, 1, 2, 3], )" +
                             in_order,
                         {dim, dim}});
  // Output axis 3 takes its size from axis 2 of the second input, and -1 marks the output axis
  // that an input lacks. The shared last axis is summed, so two 32x64x64 inputs give 32 matrices
  // of 64x64.
  const std::string matrices = four_axes + R"("out_size_info": [[0, 0], [0, 1], [0, 2], [1, 2]],
      "ipt0_map": [0, 1, 2, -1], "ipt1_map": [0, 1, -1, 2], )" +
                               in_order;
  Add("EinsumMatrices", {"Einsum", matrices, {dim, dim}});
  // Only the first input gets fewer rows; the second keeps dim.h.
  for (const int rows : {1, 4, 8}) {
    Add("EinsumFewRows", {"Einsum", matrices, {{dim.n, dim.c, rows, dim.w}, dim}});
  }
}

bool AddRows() {
  for (const ZEMBlobDimension_& dim :
       {ZEMBlobDimension_{1, 32, 64, 64}, {1, 64, 112, 112}, {1, 32, 64, 4}}) {
    AddNorms(dim);
    AddEinsums(dim);
  }
  AddEinsums({1, 2, 32, 512});  // long sums in the second cache
  // Widths of 1 and 7 are less than the 8 floats of an AVX register, so a row never fills one.
  AddNorms({1, 32, 64, 1});
  AddNorms({1, 32, 64, 7});
  return true;
}

const bool g_registered = AddRows();

}  // namespace
}  // namespace zem::bench
