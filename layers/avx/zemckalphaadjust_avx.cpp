/*
 * Hands a band of rows of the first input, together with the layer's ramps, to the AVX kernel for
 * this effect.
 */
#include "zem/layers/avx/zemckalphaadjust_avx.h"

#include "layers/avx/kernels/effects.h"

namespace zem {

LogPlace ZEMCKAlphaAdjustAVX::log_place() const { return "zem.ZEMCKAlphaAdjustAVX"; }

void ZEMCKAlphaAdjustAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                     const ZEMBuffFp32Proxy& out, Band rows) const {
  CKAlphaAdjustKernelAVX(ramps(), in[0], out, rows);
}

}  // namespace zem
