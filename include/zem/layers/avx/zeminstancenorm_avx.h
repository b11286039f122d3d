/*
 * Runs instance norm through AvxNormForm, which brings the kernel; only log_place is added.
 */
#pragma once

#include "zem/layers/avx/zemnorm_avx.h"
#include "zem/layers/cpu/zeminstancenorm.h"

namespace zem {

class ZEM_API ZEMInstanceNormAVX : public AvxNormForm<ZEMInstanceNorm> {
 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
