/*
 * Runs layer norm through the kernel that AvxNormForm calls, adding only log_place.
 */
#pragma once

#include "zem/layers/avx/zemnorm_avx.h"
#include "zem/layers/cpu/zemlayernorm.h"

namespace zem {

class ZEM_API ZEMLayerNormAVX : public AvxNormForm<ZEMLayerNorm> {
 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
