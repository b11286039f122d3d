#pragma once

#include "zem/layers/cpu/zemsameshape.h"

namespace zem {

// The base of layers that normalise their input by its own means and variances. Values that share
// one are a set: so many rows, which may go on from one channel to the next.
class ZEM_API ZEMNormLayer : public ZEMSameShapeLayer {
 public:
  // What normalised values are multiplied by, and what is then added: one of each for a channel,
  // or, both or none, for a position in the set. Null stands for 1 and 0.
  struct Learned {
    const float* factors = nullptr;
    const float* addends = nullptr;
    bool by_position = false;
  };

  bool support_inplace() override { return false; }

 protected:
  // Called by subclasses, behind their own parameters.
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) override;

  virtual int64_t RowsPerSet(const ZEMBlobDimension_& dim) const = 0;
  virtual Learned learned() const = 0;

  float eps_ = 0;  // added to a variance; text lines add nothing

 private:
  // kWidth is that of the rows, or 0 for any.
  template <int kWidth>
  void Normalise(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const;
};

}  // namespace zem
