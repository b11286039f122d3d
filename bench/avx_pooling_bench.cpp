/*
 * Adds AVX pooling rows: windows of several sizes, strides and paddings and global pooling, on
 * three blob sizes, plus one tall column. AddPooling copies name, parameters and size into a row
 * that runs later.
 */
#include "bench/layer_race.h"

namespace zem::bench {
namespace {

void AddPooling(const std::string& name, const std::string& params, const ZEMBlobDimension_& dim) {
  AddRow("Avx/Pooling/" + name + "/" + std::to_string(dim.c) + "x" + std::to_string(dim.h),
         [=](benchmark::State& state) {
           RaceAvxLayer(state, {"Pooling", params, {dim}});
         });
}

bool AddRows() {
  for (const ZEMBlobDimension_& dim :
       {ZEMBlobDimension_{1, 32, 64, 64}, {1, 64, 112, 112}, {1, 512, 7, 7}}) {
    AddPooling("Max2x2", "0 2 2 0 0", dim);
    AddPooling("Max3x3", "0 3 2 0 0", dim);
    AddPooling("Max3x3Padded", "0 3 2 1 0", dim);
    AddPooling("Max3x3PaddedStride1", "0 3 1 1 0", dim);
    AddPooling("Max4x4Stride4", "0 4 4 0 0", dim);
    AddPooling("Average2x2", "1 2 2 0 0", dim);
    AddPooling("GlobalMax", "0 0 0 0 1", dim);
    AddPooling("GlobalAverage", "1 0 0 0 1", dim);
  }
  // The short text has a single kernel size and stride, so a window 1 wide and 2 high needs the
  // JSON form.
  AddPooling("MaxOfColumn", R"({"pooling_type": 0, "kernel_w": 1, "kernel_h": 2, "stride_w": 1,
                                "stride_h": 2, "pad": 0, "global_pooling": 0})",
             {1, 64, 256, 1});
  return true;
}

const bool g_registered = AddRows();

}  // namespace
}  // namespace zem::bench
