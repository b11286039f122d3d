#pragma once

#include "zem/layers/cpu/zempooling.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// Computes in floats; global means with AVX2 without writing them.
class ZEM_API ZEMPoolingINT8 : public Int8Form<ZEMPooling> {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 private:
  ZEMErrorCode_ AveragePlanes(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                              Tensors& outputs);

  // The shadows as tensors, of which the plain layer makes its borders.
  Tensors shadow_inputs_ = {std::make_shared<ZEMTensor>()};
  Tensors shadow_outputs_ = {std::make_shared<ZEMTensor>()};
};

}  // namespace zem
