#pragma once

#include "zem/layers/cpu/zemeltwise.h"
#include "zem/layers/quant/uint8_form.h"

namespace zem {

// The sum of two inputs of one size; one of them may have a single channel, which is repeated.
class ZEM_API ZEMEltwiseNhwc4UInt8 : public Uint8Form<ZEMEltwise> {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  // The views have their zero points and scales, the inputs' times their coefficients. Only `a` may
  // be the single channel. Other forms replace this.
  virtual void AddCodes(const ZEMBuffNhwc4UInt8Proxy& a, const ZEMBuffNhwc4UInt8Proxy& b,
                        const ZEMBuffNhwc4UInt8Proxy& out);

 private:
  ZEMErrorCode_ CheckShapes(const Tensors& inputs) const;
};

}  // namespace zem
