#pragma once

#include "zem/layers/cpu/zemreshape.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// Moves codes: the table must give the output its input's scale. A batch count of 0 is taken at its
// word, and fits no input.
class ZEM_API ZEMReshapeINT8 : public Int8Form<ZEMReshape> {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ Measure(const Extents& in, Extents& out) const override;
};

}  // namespace zem
