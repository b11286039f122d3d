/*
 * Picks a kernel by slope_. The bounded form is tested first, because slope_ is then the upper
 * limit of a clip from 0; otherwise it is the one slope for negative values.
 */
#include "zem/layers/avx/zemrelu_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"

namespace zem {

LogPlace ZEMReLUAVX::log_place() const { return "zem.ZEMReLUAVX"; }

void ZEMReLUAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                            Band rows) const {
  const PointwiseKernels& kernels = GetKernels<PointwiseKernels>();
  if (is_bounded()) return kernels.clip(in, out, rows, 0, slope_);
  if (slope_ == 0) return kernels.relu(in, out, rows);
  kernels.prelu(in, out, rows, &slope_, false);
}

}  // namespace zem
