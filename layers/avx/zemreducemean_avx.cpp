/*
 * Averages the first input over the axes asked for. The order of tests matters: over_channels_
 * goes before the other flags, and without over_width_ the mean is over the height whatever
 * over_height_ says.
 */
#include "zem/layers/avx/zemreducemean_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/means.h"

namespace zem {

LogPlace ZEMReduceMeanAVX::log_place() const { return "zem.ZEMLayer"; }

void ZEMReduceMeanAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                  const ZEMBuffFp32Proxy& out) const {
  const MeanKernels& kernels = GetKernels<MeanKernels>();
  if (over_channels_) return kernels.over_channels(in[0], out);
  if (!over_width_) return kernels.over_height(in[0], out);
  if (!over_height_) return kernels.over_width(in[0], out);
  kernels.over_planes(in[0], out);
}

}  // namespace zem
