#pragma once

#include "zem/layers/cpu/zembilinearupsample.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// Computes in floats.
class ZEM_API ZEMBilinearUpsampleINT8 : public Int8Form<ZEMBilinearUpsample> {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
};

}  // namespace zem
