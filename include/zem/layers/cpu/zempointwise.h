#pragma once

#include "zem/layers/cpu/zemsameshape.h"

namespace zem {

// The base of layers whose output element depends on the input element at the same place: a
// subclass is a loader and a Row.
class ZEM_API ZEMPointwiseLayer : public ZEMSameShapeLayer {
 protected:
  void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) override;
  // One row of one channel. In place, `in` and `out` are the same.
  virtual void Row(const float* in, float* out, int width, int channel) const = 0;
};

// One whose formula is the same for all channels, so that it serves channel blocks as well.
class ZEM_API ZEMActivationLayer : public ZEMPointwiseLayer {
 public:
  ZEMActivationLayer() { follows_blocks_ = true; }
};

}  // namespace zem
