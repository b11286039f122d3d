#pragma once

#include "zem/net/zemlayer.h"

namespace zem {

// The base of layers whose output element depends on the input element at the same place: a
// subclass is a loader and a Row. It works in place as well as out of place.
class ZEM_API ZEMPointwiseLayer : public ZEMLayer {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               Tensors& tensors) override;
  bool support_inplace() override { return true; }

 protected:
  // Whose name the log lines bear: `return kTag;`.
  virtual LogPlace log_place() const = 0;
  // Whether a tensor fits the parameters, asked before anything is written. Forms of the layer for
  // other instruction sets ask it too.
  virtual ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const;
  // One row of one channel. In place, `in` and `out` are the same.
  virtual void Row(const float* in, float* out, int width, int channel) const = 0;

 private:
  ZEMErrorCode_ Compute(ZEMBuff& in_buff, ZEMBuff& out_buff) const;
};

}  // namespace zem
