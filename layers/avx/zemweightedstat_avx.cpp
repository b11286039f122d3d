#include "zem/layers/avx/zemweightedstat_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/means.h"

namespace zem {

void ZEMWeightedStatAVX::StatisticsAvx(View values, View weights, View means,
                                       View deviations) const {
  GetKernels<MeanKernels>().statistics(values, weights, means, deviations, eps_);
}

}  // namespace zem
