#pragma once

#include "zem/layers/cpu/zemmove.h"

namespace zem {

// Mixes groups of channels: the first channel of every group, then the second of every group.
class ZEM_API ZEMShuffle : public ZEMMoveLayer {
 public:
  int group() const { return group_; }
  void set_group(int group) { group_ = group; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ Measure(const Extents& in, Extents& out) const override;
  void Move(const Planes& in, const Planes& out) const override;

  int group_ = 0;  // how many groups there are
};

}  // namespace zem
