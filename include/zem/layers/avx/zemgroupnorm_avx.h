#pragma once

#include "zem/layers/avx/zemnorm_avx.h"
#include "zem/layers/cpu/zemgroupnorm.h"

namespace zem {

class ZEM_API ZEMGroupNormAVX : public AvxNormForm<ZEMGroupNorm> {
 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
