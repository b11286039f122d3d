#pragma once

#include <cstdint>

namespace zem {

// The inner processes of ZEMEinsum. Nothing is padded here.
struct EinsumKernels {
  // `count` results, each of `terms` products that lie side by side. zs and ss make single
  // products, and at least 8.
  using Run = void (*)(const float* a, const float* b, int64_t count, int64_t terms, float* out);

  Run zs;
  Run ss;
  Run smsm;
  // Such a run for each of `rows` rows of `a`, `a_step` apart. Their results follow each other.
  void (*zmsm)(const float* a, int64_t rows, int64_t a_step, const float* b, int64_t count,
               int64_t terms, float* out);

  static const EinsumKernels kAvx, kFma;
};

}  // namespace zem
