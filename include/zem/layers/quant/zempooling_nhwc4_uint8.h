#pragma once

#include "zem/core/band.h"
#include "zem/layers/cpu/zempooling.h"
#include "zem/layers/quant/uint8_form.h"

namespace zem {

// The largest code of every window: the table must give the output its input's scale and zero
// point.
class ZEM_API ZEMPoolingNhwc4UInt8 : public Uint8Form<ZEMPooling> {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 protected:
  LogPlace log_place() const override;
  // How far before the input the first window begins. Where the plain layer has a partly filled
  // window at the end, this one has it at the start.
  int64_t TopOf(const ZEMBuffProxy& in, const ZEMBuffProxy& out) const;
  int64_t LeftOf(const ZEMBuffProxy& in, const ZEMBuffProxy& out) const;
  // These rows of all outputs. Other forms replace this.
  virtual void PoolCodes(const ZEMBuffNhwc4UInt8Proxy& in, const ZEMBuffNhwc4UInt8Proxy& out,
                         Band rows) const;
};

}  // namespace zem
