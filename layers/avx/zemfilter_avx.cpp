/*
 * Applies the layer's filter taps to the first input with an AVX kernel, one band of rows at a
 * time.
 */
#include "zem/layers/avx/zemfilter_avx.h"

#include "layers/avx/kernels/effects.h"

namespace zem {

LogPlace ZEMFilterAVX::log_place() const { return "zem.ZEMFilterAVX"; }

void ZEMFilterAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out,
                              Band rows) const {
  FilterApplyKernelAVX(taps(), in[0], out, rows);
}

}  // namespace zem
