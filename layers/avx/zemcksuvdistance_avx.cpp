/*
 * Hands a band of rows of the first input, together with the layer's key, to the AVX kernel for
 * this effect.
 */
#include "zem/layers/avx/zemcksuvdistance_avx.h"

#include "layers/avx/kernels/effects.h"

namespace zem {

LogPlace ZEMCKSUVDistanceAVX::log_place() const { return "zem.ZEMCKSUVDistanceAVX"; }

void ZEMCKSUVDistanceAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                     const ZEMBuffFp32Proxy& out, Band rows) const {
  CKSUVDistanceKernelAVX(key(), in[0], out, rows);
}

}  // namespace zem
