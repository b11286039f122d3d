/*
 * Scales a band of rows by the learned factors and adds the learned biases, passing null for these
 * when the layer has none.
 */
#include "zem/layers/avx/zemscale_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"

namespace zem {

LogPlace ZEMScaleAVX::log_place() const { return "zem.ZEMScaleAVX"; }

void ZEMScaleAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                             Band rows) const {
  GetKernels<PointwiseKernels>().scale(in, out, rows, scale_.get(),
                                       has_bias_ ? bias_.get() : nullptr);
}

}  // namespace zem
