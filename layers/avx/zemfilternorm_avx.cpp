/*
 * Runs the AVX filter normalization kernel on the first input with the layer's taps and bounds,
 * band by band.
 */
#include "zem/layers/avx/zemfilternorm_avx.h"

#include "layers/avx/kernels/effects.h"

namespace zem {

LogPlace ZEMFilterNormAVX::log_place() const { return "zem.ZEMFilterNormAVX"; }

void ZEMFilterNormAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                  const ZEMBuffFp32Proxy& out, Band rows) const {
  FilterNormKernelAVX(taps(), bounds(), in[0], out, rows);
}

}  // namespace zem
