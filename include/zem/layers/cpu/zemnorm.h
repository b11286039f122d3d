#pragma once

#include "zem/layers/cpu/zemsameshape.h"

namespace zem {

// The base of layers that normalise their input by its own means and variances. Values that share
// one are a set: so many rows, which may go on from one channel to the next.
class ZEM_API ZEMNormLayer : public ZEMSameShapeLayer {
 public:
  bool support_inplace() override { return false; }

 protected:
  // Called by subclasses, behind their own parameters.
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) override;

  virtual int64_t RowsPerSet(const ZEMBlobDimension_& dim) const = 0;
  // A row holds the differences from the mean: multiplies them by `scale`, which makes their
  // variance 1, and applies what was learned. `index` counts the rows of the set.
  virtual void ScaleRow(float* row, int width, float scale, int channel, int64_t index) const = 0;

  float eps_ = 0;  // added to a variance; text lines add nothing
};

}  // namespace zem
