/*
 * Clamps one band of rows of a float buffer to the layer's min_ and max_ through the pointwise
 * kernel set.
 */
#include "zem/layers/avx/zemclip_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"

namespace zem {

LogPlace ZEMClipAVX::log_place() const { return "zem.ZEMClipAVX"; }

void ZEMClipAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                            Band rows) const {
  GetKernels<PointwiseKernels>().clip(in, out, rows, min_, max_);
}

}  // namespace zem
