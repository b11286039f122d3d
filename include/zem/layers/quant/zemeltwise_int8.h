#pragma once

#include "zem/layers/cpu/zemeltwise.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// Computes in floats; every input has a scale of its own.
class ZEM_API ZEMEltwiseINT8 : public Int8Form<ZEMEltwise> {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 private:
  // Two inputs with AVX2, without floats in memory.
  ZEMErrorCode_ CombineCodes(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                             Tensors& outputs);

  std::vector<std::vector<ZEMBuffFp32Proxy>> band_inputs_;
};

}  // namespace zem
