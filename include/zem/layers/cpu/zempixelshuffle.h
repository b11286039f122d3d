#pragma once

#include "zem/layers/cpu/zemmove.h"

namespace zem {

// Makes planes `group` times as high and wide: each block of group x group elements comes from as
// many channels, row by row.
class ZEM_API ZEMPixelShuffle : public ZEMMoveLayer {
 public:
  int group() const { return group_; }
  void set_group(int group) { group_ = group; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ Measure(const Extents& in, Extents& out) const override;
  void Move(const Planes& in, const Planes& out) const override;

  int group_ = 1;
};

}  // namespace zem
