/*
 * Applies the ELU activation with the layer's alpha_ to one band of rows through the pointwise
 * kernel set.
 */
#include "zem/layers/avx/zemelu_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"

namespace zem {

LogPlace ZEMELUAVX::log_place() const { return "zem.ZEMELUAVX"; }

void ZEMELUAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                           Band rows) const {
  GetKernels<PointwiseKernels>().elu(in, out, rows, alpha_);
}

}  // namespace zem
