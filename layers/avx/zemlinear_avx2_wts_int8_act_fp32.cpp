/*
 * Computes a linear layer from float input and int8 weights through the linear kernel set, or in
 * the base class without AVX2.
 */
#include "zem/layers/avx/zemlinear_avx2_wts_int8_act_fp32.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/linear.h"

namespace zem {

LogPlace ZEMLinearAVX2WtsInt8ActFp32::log_place() const {
  return "zem.ZEMLinearAVX2WtsInt8ActFp32";
}

void ZEMLinearAVX2WtsInt8ActFp32::ComputeFromCodes(ZEMRTResource& rt, const ZEMBuffFp32Proxy& in,
                                                   const ZEMBuffFp32Proxy& out) {
  if (!UseAvx2()) return ZEMLinearWtsInt8ActFp32::ComputeFromCodes(rt, in, out);
  // A view of the first row of each channel: with a height of 1, a step to the next row must be a
  // whole plane.
  ZEMBuffFp32Proxy first_rows = in;
  first_rows.h = 1;
  first_rows.row_stride = in.plane_stride;
  GetKernels<LinearKernels>().int8_weights(first_rows, out, weight_int8_.data(),
                                           weight_scale_.data(), bias_.data());
}

}  // namespace zem
