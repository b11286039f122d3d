/*
 * Computes the sigmoid of one band of rows with the pointwise kernel; how the image is cut into
 * bands is up to the caller.
 */
#include "zem/layers/avx/zemsigmoid_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"

namespace zem {

LogPlace ZEMSigmoidAVX::log_place() const { return "zem.ZEMSigmoidAVX"; }

void ZEMSigmoidAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                               Band rows) const {
  GetKernels<PointwiseKernels>().sigmoid(in, out, rows);
}

}  // namespace zem
