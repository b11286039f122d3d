#include "zem/layers/avx/zemprelu_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"

namespace zem {

LogPlace ZEMPReLUAVX::log_place() const { return "zem.ZEMPReLUAVX"; }

void ZEMPReLUAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                             Band rows) const {
  GetKernels<PointwiseKernels>().prelu(in, out, rows, slope_data_.get(), num_slope_ > 1);
}

}  // namespace zem
