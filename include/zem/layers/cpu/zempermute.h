#pragma once

#include "zem/layers/cpu/zemmove.h"

namespace zem {

// Channels, height and width in another order. Each output axis names the input axis that it takes:
// 0 channels, 1 height, 2 width. An axis that nobody takes stays at its first element.
class ZEM_API ZEMPermute : public ZEMMoveLayer {
 public:
  int c_dim() const { return c_dim_; }
  void set_c_dim(int axis) { c_dim_ = axis; }
  int w_dim() const { return w_dim_; }
  void set_w_dim(int axis) { w_dim_ = axis; }
  int h_dim() const { return h_dim_; }
  void set_h_dim(int axis) { h_dim_ = axis; }
  // -1 for a number that names no axis.
  int GetDimSize(int axis, std::shared_ptr<ZEMTensor> tensor) const;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ Measure(const Extents& in, Extents& out) const override;
  void Move(const Planes& in, const Planes& out) const override;

  bool NamesAxes() const;

  int c_dim_ = 0;
  int w_dim_ = 0;
  int h_dim_ = 0;
};

}  // namespace zem
