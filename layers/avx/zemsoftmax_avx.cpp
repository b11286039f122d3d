/*
 * Computes softmax for a band of rows with one of two kernels, chosen by approximate_; both take
 * the same arguments, so one call serves.
 */
#include "zem/layers/avx/zemsoftmax_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/softmax.h"

namespace zem {

LogPlace ZEMSoftmaxAVX::log_place() const { return "zem.ZEMSoftmaxAVX"; }

void ZEMSoftmaxAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                               Band rows) const {
  const SoftmaxKernels& kernels = GetKernels<SoftmaxKernels>();
  (approximate_ ? kernels.approximate : kernels.exact)(in, out, rows);
}

}  // namespace zem
