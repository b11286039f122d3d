/*
 * Runs four forms of einsum with AVX2 kernels in place of the base class's loops. The operands are
 * cut into runs, or into matrices for ZMSM, and each piece goes to a kernel with its inner size
 * and terms; without AVX2 the base class does it all.
 */
#include "zem/layers/avx/zemeinsum_avx.h"

#include "layers/avx/kernels/einsum.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/cpu/einsum_runs.h"

namespace zem {
namespace {

void AllRuns(EinsumKernels::Run kernel, const float* a, const float* b, const ZEMEinsum::Walk& walk,
             float* out) {
  // The lambda's a, b and out hide the outer ones and point at a single run.
  ForEachRun(a, b, walk, out, [&](const float* a, const float* b, float* out) {
    kernel(a, b, walk.sizes[3], walk.terms, out);
  });
}

}  // namespace

LogPlace ZEMEinsumAVX::log_place() const { return "zem.ZEMEinsumAVX"; }

void ZEMEinsumAVX::InnerProcess_ZS(const float* a, const float* b, const Walk& walk, float* out) {
  // A run of fewer than 8 floats doesn't fill one AVX register, so 7 go to the base class and 8 to
  // the kernel.
  if (!UseAvx2() || walk.sizes[3] < 8) return ZEMEinsum::InnerProcess_ZS(a, b, walk, out);
  AllRuns(GetKernels<EinsumKernels>().zs, a, b, walk, out);
}

void ZEMEinsumAVX::InnerProcess_SS(const float* a, const float* b, const Walk& walk, float* out) {
  if (!UseAvx2() || walk.sizes[3] < 8) return ZEMEinsum::InnerProcess_SS(a, b, walk, out);
  AllRuns(GetKernels<EinsumKernels>().ss, a, b, walk, out);
}

void ZEMEinsumAVX::InnerProcess_ZMSM(const float* a, const float* b, const Walk& walk, float* out) {
  if (!UseAvx2()) return ZEMEinsum::InnerProcess_ZMSM(a, b, walk, out);
  const auto kernel = GetKernels<EinsumKernels>().zmsm;
  // The kernel gets all rows of a matrix in one call, with a_steps[2] as the step between them.
  ForEachMatrix(a, b, walk, out, [&](const float* a, const float* b, float* out, int64_t rows) {
    kernel(a, rows, walk.a_steps[2], b, walk.sizes[3], walk.terms, out);
  });
}

void ZEMEinsumAVX::InnerProcess_SMSM(const float* a, const float* b, const Walk& walk, float* out) {
  if (!UseAvx2()) return ZEMEinsum::InnerProcess_SMSM(a, b, walk, out);
  AllRuns(GetKernels<EinsumKernels>().smsm, a, b, walk, out);
}

}  // namespace zem
