#pragma once

#include "layers/avx/conv_state.h"
#include "layers/avx/rows.h"

namespace zem {

// One run of a convolution that reads its input's rows where they lie.
class ConvRows : public RowMaker {
 public:
  enum Kind { kNone, kDepthwise, kPoints, kColumns };
  static Kind KindOf(const ConvGeometry& geometry, int inputs, int outputs);

  // For a shape that has a kind. Packs the weights if nobody has.
  ConvRows(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const ConvAVXState& state);

  int RowStep() const override;
  double RowWork() const override;
  int64_t RowScratch(int rows) const override;
  void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out, float* scratch) const override;

 private:
  Kind kind_;
  ZEMBuffFp32Proxy in_, out_;
  ConvAVXState state_;
};

}  // namespace zem
