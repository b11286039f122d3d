#pragma once

#include "zem/layers/cpu/zemmove.h"

namespace zem {

// Every element becomes a block of stride_h x stride_w.
class ZEM_API ZEMNearestUpsample : public ZEMMoveLayer {
 public:
  void set_stride(int stride) { stride_h_ = stride_w_ = stride; }
  void set_stride_w(int stride) { stride_w_ = stride; }
  void set_stride_h(int stride) { stride_h_ = stride; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ Measure(const Extents& in, Extents& out) const override;
  void Move(const Planes& in, const Planes& out) const override;

  int stride_h_ = 1;
  int stride_w_ = 1;
};

}  // namespace zem
