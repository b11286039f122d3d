/*
 * Multiplies values by factors and adds addends, both from the layer's own tables, for one band of
 * rows.
 */
#include "zem/layers/avx/zemfma_avx.h"

#include "layers/avx/kernels/arithmetic.h"
#include "layers/avx/kernels/kernel_sets.h"

namespace zem {

LogPlace ZEMFmaAVX::log_place() const { return "zem.ZEMFmaAVX"; }

void ZEMFmaAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                           Band rows) const {
  GetKernels<ArithmeticKernels>().fma(in, out, rows, factors_.data(), addends_.data());
}

}  // namespace zem
