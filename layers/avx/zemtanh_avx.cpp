/*
 * Computes tanh with vector kernels if an approximation will do. Compute decides for the whole
 * image, and without approximate_ it goes to ZEMTanh's own code; ComputeAvx handles one band.
 */
#include "zem/layers/avx/zemtanh_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"

namespace zem {

LogPlace ZEMTanhAVX::log_place() const { return "zem.ZEMTanhAVX"; }

void ZEMTanhAVX::Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
  if (approximate_) return AvxForm::Compute(in, out);
  ZEMTanh::Compute(in, out);
}

void ZEMTanhAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                            Band rows) const {
  GetKernels<PointwiseKernels>().tanh(in, out, rows);
}

}  // namespace zem
