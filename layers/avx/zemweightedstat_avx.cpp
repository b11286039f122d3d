/*
 * Computes means and deviations under weights. With const_w_ set, w_value_ stands for all the
 * weights and the weights view isn't passed to the kernel.
 */
#include "zem/layers/avx/zemweightedstat_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/means.h"

namespace zem {

void ZEMWeightedStatAVX::StatisticsAvx(View values, View weights, View means,
                                       View deviations) const {
  const MeanKernels& kernels = GetKernels<MeanKernels>();
  if (const_w_) return kernels.const_statistics(values, w_value_, means, deviations, eps_);
  kernels.statistics(values, weights, means, deviations, eps_);
}

}  // namespace zem
