#pragma once

#include "zem/layers/cpu/zempermute.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// Moves codes: the table must give the output its input's scale.
class ZEM_API ZEMPermuteINT8 : public Int8Form<ZEMPermute> {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
