#pragma once

#include "zem/layers/cpu/zemmove.h"

namespace zem {

// The same elements in the same order, in another shape. One size may be -1: it is what the others
// leave over. A batch count of 0 or -2 is the input's.
class ZEM_API ZEMReshape : public ZEMMoveLayer {
 public:
  int n() const { return n_; }
  void set_n(int n) { n_ = n; }
  int w() const { return w_; }
  void set_w(int w) { w_ = w; }
  int h() const { return h_; }
  void set_h(int h) { h_ = h; }
  int c() const { return c_; }
  void set_c(int c) { c_ = c; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ Measure(const Extents& in, Extents& out) const override;
  void Move(const Planes& in, const Planes& out) const override;

  int n_ = -2;
  int w_ = 0;
  int h_ = 0;
  int c_ = 0;
};

}  // namespace zem
