#pragma once

#include "zem/layers/cpu/zemmove.h"

namespace zem {

// A range of its input along one axis.
class ZEM_API ZEMSlice : public ZEMMoveLayer {
 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ Measure(const Extents& in, Extents& out) const override;
  void Move(const Planes& in, const Planes& out) const override;
  bool takes_further_outputs() const override { return false; }

  // Negative numbers count from the end, and so does an end of 0.
  int start_ = 0;
  int end_ = 0;
  int axis_ = 1;

 private:
  int64_t Start(const Extents& in) const;
};

}  // namespace zem
