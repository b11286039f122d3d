/*
 * Combines float inputs element by element into their product, maximum or sum, for one band of
 * rows, through the arithmetic kernel set.
 */
#include "zem/layers/avx/zemeltwise_avx.h"

#include "layers/avx/kernels/arithmetic.h"
#include "layers/avx/kernels/kernel_sets.h"

namespace zem {

LogPlace ZEMEltwiseAVX::log_place() const { return "zem.ZEMEltwiseAVX"; }

void ZEMEltwiseAVX::LogUnequalSize(const Tensors& inputs, size_t index) const {
  // The base class words the message for two inputs; the text below is for other counts.
  if (inputs.size() == 2) return ZEMEltwise::LogUnequalSize(inputs, index);
  const ZEMTensor& input = *inputs[index];
  ZEM_LOG_AT(kLogError, log_place(),
             "AVX eltwise not support boradcast more than two tenser, tensor[%d]:[%d,%d,%d]",
             static_cast<int>(index), input.c(), input.h(), input.w());
}

void ZEMEltwiseAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out,
                               Band rows) const {
  const ArithmeticKernels& kernels = GetKernels<ArithmeticKernels>();
  if (oper_type_ == kProduct) return kernels.product(in.data(), in.size(), out, rows);
  if (oper_type_ == kMax) return kernels.max(in.data(), in.size(), out, rows);
  // Whatever is neither product nor maximum is summed. Without coefficients the kernel gets null
  // in place of a table.
  kernels.sum(in.data(), in.size(), out, rows, num_coeffs_ > 0 ? coeffs_.get() : nullptr);
}

}  // namespace zem
