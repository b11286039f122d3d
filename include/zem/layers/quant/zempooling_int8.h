#pragma once

#include "zem/layers/cpu/zempooling.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// Computes in floats. With AVX2 global means don't write them, and the largest codes do without.
class ZEM_API ZEMPoolingINT8 : public Int8Form<ZEMPooling> {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 private:
  bool KeepsCodes() const;
  void LargestCodes(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                    const ZEMBuffInt8Proxy& out) const;
  void AveragePlanes(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                     const ZEMBuffInt8Proxy& out) const;

  // The shadows as tensors, of which the plain layer makes its borders.
  Tensors shadow_inputs_ = {std::make_shared<ZEMTensor>()};
  Tensors shadow_outputs_ = {std::make_shared<ZEMTensor>()};
};

}  // namespace zem
