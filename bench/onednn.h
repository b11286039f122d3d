#pragma once

#include <unordered_map>

#include <dnnl.hpp>

#include "zem_core.h"

// The peer, on one thread. Its instruction set is fixed for a process: scripts/bench.sh runs the
// rows with "vs_avx2" in their name under ONEDNN_MAX_CPU_ISA=AVX2, "vs_avx_vnni" likewise, and all
// others without.
namespace zem::bench {

struct ConvShape {
  int inputs, outputs, height, width, kernel;
  int stride = 1;
  int group = 1;  // the pad is half the kernel
};

class OneDnn {
 public:
  using Type = dnnl::memory::data_type;
  enum class Isa { kAvx2, kAvxVnni, kAvx512 };

  // Throws unless oneDNN runs with these instructions in this process.
  static void Require(Isa isa);
  static const dnnl::engine& engine();

  // In the layouts that it likes best. With 8-bit data the weights are int8, the sums scaled.
  static OneDnn Convolution(const ConvShape& shape, Type data = Type::f32);
  // On planes.
  static OneDnn Eltwise(dnnl::algorithm formula, const ZEMBlobDimension_& dim, float alpha = 0);

  // Gives each of these arguments (DNNL_ARG_*) memory with small numbers.
  OneDnn(const dnnl::primitive_desc& description, std::initializer_list<int> arguments);
  void operator()();

 private:
  dnnl::stream stream_{engine()};
  dnnl::primitive primitive_;
  std::unordered_map<int, dnnl::memory> arguments_;
};

}  // namespace zem::bench
