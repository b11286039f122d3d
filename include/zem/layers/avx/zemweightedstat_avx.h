/*
 * Computes weighted means and deviations with AVX; results leave through the last two views, as
 * nothing is returned.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemweightedstat.h"

namespace zem {

class ZEM_API ZEMWeightedStatAVX : public AvxStatisticsForm<ZEMWeightedStatAVX, ZEMWeightedStat> {
 public:
  void StatisticsAvx(View values, View weights, View means, View deviations) const;
};

}  // namespace zem
