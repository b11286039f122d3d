/*
 * Computes a float linear layer through the linear kernel set; a null bias pointer says that there
 * is no bias.
 */
#include "zem/layers/avx/zemlinear_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/linear.h"

namespace zem {

LogPlace ZEMLinearAVX::log_place() const { return "zem.ZEMLinearAVX"; }

void ZEMLinearAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const {
  GetKernels<LinearKernels>().floats(in, out, weight_.data(), has_bias_ ? bias_.data() : nullptr);
}

}  // namespace zem
