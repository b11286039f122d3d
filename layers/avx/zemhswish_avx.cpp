/*
 * Applies hard sigmoid and hard swish to one band of rows. The two layers differ only in the
 * pointwise kernel they call, and neither passes parameters of its own.
 */
#include "zem/layers/avx/zemhswish_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"

namespace zem {

void ZEMHSigmoidAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                                Band rows) const {
  GetKernels<PointwiseKernels>().hard_sigmoid(in, out, rows);
}

void ZEMHSwishAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                              Band rows) const {
  GetKernels<PointwiseKernels>().hard_swish(in, out, rows);
}

}  // namespace zem
