#pragma once

#include "zem/layers/cpu/zempixelshuffle.h"
#include "zem/layers/quant/uint8_form.h"

namespace zem {

// Moves codes: the table must give the output its input's scale and zero point.
class ZEM_API ZEMPixelShuffleNhwc4UInt8 : public Uint8Form<ZEMPixelShuffle> {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 protected:
  LogPlace log_place() const override;
  // Other forms replace this.
  virtual void ShuffleCodes(const ZEMBuffNhwc4UInt8Proxy& in, const ZEMBuffNhwc4UInt8Proxy& out);
};

}  // namespace zem
