#pragma once

#include "zem/layers/cpu/zemmove.h"

namespace zem {

// Some of its input's channels, one after the other.
class ZEM_API ZEMFetch : public ZEMMoveLayer {
 public:
  void set_start(int start) { start_ = start; }
  void set_fetch_cnt(int count) { fetch_cnt_ = count; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ Measure(const Extents& in, Extents& out) const override;
  void Move(const Planes& in, const Planes& out) const override;

  int start_ = 0;
  int fetch_cnt_ = 0;  // -1: up to the last
};

}  // namespace zem
