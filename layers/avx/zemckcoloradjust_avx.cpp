/*
 * Hands a band of rows to the AVX kernel with the layer's ramps; the second input goes in ahead of
 * the first.
 */
#include "zem/layers/avx/zemckcoloradjust_avx.h"

#include "layers/avx/kernels/effects.h"

namespace zem {

LogPlace ZEMCKColorAdjustAVX::log_place() const { return "zem.ZEMCKColorAdjustAVX"; }

void ZEMCKColorAdjustAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                     const ZEMBuffFp32Proxy& out, Band rows) const {
  CKColorAdjustKernelAVX(ramps(), in[1], in[0], out, rows);
}

}  // namespace zem
