/*
 * Blends three inputs, passed in their given order, into one output through the arithmetic kernel
 * set, for one band of rows.
 */
#include "zem/layers/avx/zemimgfusion_avx.h"

#include "layers/avx/kernels/arithmetic.h"
#include "layers/avx/kernels/kernel_sets.h"

namespace zem {

LogPlace ZEMImgFusionAVX::log_place() const { return "zem.ZEMImgFusionAVX"; }

void ZEMImgFusionAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                 const ZEMBuffFp32Proxy& out, Band rows) const {
  GetKernels<ArithmeticKernels>().blend(in[0], in[1], in[2], out, rows);
}

}  // namespace zem
