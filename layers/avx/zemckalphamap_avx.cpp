/*
 * Hands a band of rows of the first input, together with the layer's bounds, to the AVX kernel for
 * this effect.
 */
#include "zem/layers/avx/zemckalphamap_avx.h"

#include "layers/avx/kernels/effects.h"

namespace zem {

LogPlace ZEMCKAlphaMapAVX::log_place() const { return "zem.ZEMCKAlphaMapAVX"; }

void ZEMCKAlphaMapAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                  const ZEMBuffFp32Proxy& out, Band rows) const {
  CKAlphaMapKernelAVX(bounds(), in[0], out, rows);
}

}  // namespace zem
