/*
 * Applies cosine, sine, arctangent or logarithm to one band of rows, as oper_type_ says.
 */
#include "zem/layers/avx/zemesf_avx.h"

#include <array>

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"

namespace zem {

LogPlace ZEMESFAVX::log_place() const { return "zem.ZEMESFAVX"; }

void ZEMESFAVX::LogUnknownOperation() const {
  ZEM_LOG_AT(kLogError, log_place(), "not support op_type[%d].", oper_type_);
}

void ZEMESFAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                           Band rows) const {
  const PointwiseKernels& kernels = GetKernels<PointwiseKernels>();
  // The order must match the numbers of oper_type_, from 0 for cos to 3 for log; no other value
  // may get here.
  const std::array by_operation = {kernels.cos, kernels.sin, kernels.atan, kernels.log};
  by_operation[oper_type_](in, out, rows);
}

}  // namespace zem
