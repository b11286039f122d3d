/*
 * Adds two tensors of uint8 codes with an AVX2 kernel, or in the base class without AVX2.
 */
#include "zem/layers/avx/zemeltwise_avx2_nhwc4_uint8.h"

#include "layers/avx/kernels/code_steps.h"
#include "zem/config/instruction_sets.h"

namespace zem {

LogPlace ZEMEltwiseAVX2Nhwc4UInt8::log_place() const { return "zem.ZEMEltwiseAVX2Nhwc4UInt8"; }

void ZEMEltwiseAVX2Nhwc4UInt8::AddCodes(const ZEMBuffNhwc4UInt8Proxy& a,
                                        const ZEMBuffNhwc4UInt8Proxy& b,
                                        const ZEMBuffNhwc4UInt8Proxy& out) {
  if (!UseAvx2()) return ZEMEltwiseNhwc4UInt8::AddCodes(a, b, out);
  // The last argument is true when the channel counts differ, as with 8 against 1.
  CodeStepKernels::Get().add(a, b, out, a.c != b.c);
}

}  // namespace zem
