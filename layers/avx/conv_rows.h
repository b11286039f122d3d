#pragma once

#include "layers/avx/conv_state.h"
#include "layers/cpu/rows.h"

namespace zem {

// One run of a convolution that reads its input's rows where they lie.
class ConvRows final : public RowMaker {
 public:
  enum Kind { kNone, kDepthwise, kPoints, kColumns };
  static Kind KindOf(const ConvGeometry& geometry, int inputs, int outputs);
  // Whether this is the way for a frame.
  static bool Fits(const ConvGeometry& geometry, int inputs, const ZEMBuffFp32Proxy& out);

  // For a frame that fits. Packs the weights if nobody has.
  ConvRows(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const ConvAVXState& state);

  // A 1x1 layer reads its input from the layer in front, if enough of that stays in the cache.
  bool TakeRowsOf(const RowMaker& before);

  int RowStep() const override;
  double RowWork() const override;
  int64_t RowScratch(int rows) const override;
  void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out, float* scratch) const override;

  // Whether threads share this layer by channels, so that it needn't wait for one that takes rows.
  bool DealsChannels() const;
  // The whole output.
  void MakeAll() const;

 private:
  Kind kind_;
  ZEMBuffFp32Proxy in_, out_;
  ConvAVXState state_;
  const float* weight_ = nullptr;  // of a depthwise layer, as it came
  const RowMaker* before_ = nullptr;
};

}  // namespace zem
