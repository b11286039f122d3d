/*
 * Gives ZEMPixelShuffle an AVX kernel that moves data between planes and reports back to its
 * caller with a bool.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zempixelshuffle.h"

namespace zem {

class ZEM_API ZEMPixelShuffleAVX : public AvxMoveForm<ZEMPixelShuffleAVX, ZEMPixelShuffle> {
 public:
  bool MoveAvx(const Planes& in, const Planes& out) const;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
