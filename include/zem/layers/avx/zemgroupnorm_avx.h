/*
 * Runs group norm through AvxNormForm, with its own rule for the size of a group.
 */
#pragma once

#include "zem/layers/avx/zemnorm_avx.h"
#include "zem/layers/cpu/zemgroupnorm.h"

namespace zem {

class ZEM_API ZEMGroupNormAVX : public AvxNormForm<ZEMGroupNorm> {
 protected:
  LogPlace log_place() const override;
  int channels_per_group(int channels) const override {
    // Testing group_ first keeps the division from meeting zero. It rounds down: 32 channels in 8
    // groups give 4, 30 give 3.
    return UseAvx2() && group_ > 0 ? channels / group_ : ZEMGroupNorm::channels_per_group(channels);
  }
};

}  // namespace zem
