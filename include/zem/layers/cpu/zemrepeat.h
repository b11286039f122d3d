#pragma once

#include "zem/layers/cpu/zemmove.h"

namespace zem {

// Its input several times over, along channels, height and width.
class ZEM_API ZEMRepeat : public ZEMMoveLayer {
 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ Measure(const Extents& in, Extents& out) const override;
  void Move(const Planes& in, const Planes& out) const override;

  std::array<int, 4> counts_ = {1, 1, 1, 1};  // in the order of the extents
  bool split_repeat_ = false;                 // along the width a a b b instead of a b a b
};

}  // namespace zem
