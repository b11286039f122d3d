/*
 * Runs the AVX frame smoothing kernel on what Remember returns for the first input, together with
 * the second input's data.
 */
#include "zem/layers/avx/zemframesmooth_avx.h"

#include "layers/avx/kernels/effects.h"

namespace zem {

LogPlace ZEMFrameSmoothAVX::log_place() const { return "zem.ZEMFrameSmoothAVX"; }

void ZEMFrameSmoothAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                   const ZEMBuffFp32Proxy& out) {
  FrameSmoothKernelAVX(Remember(in[0]), in[1].data, out);
}

}  // namespace zem
