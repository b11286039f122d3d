/*
 * Overrides ComputeFromCodes alone, with floats going in and out; loading the weights is left to
 * the base class.
 */
#pragma once

#include "zem/layers/quant/zemlinear_wts_int8_act_fp32.h"

namespace zem {

class ZEM_API ZEMLinearAVX2WtsInt8ActFp32 : public ZEMLinearWtsInt8ActFp32 {
 protected:
  LogPlace log_place() const override;
  void ComputeFromCodes(ZEMRTResource& rt, const ZEMBuffFp32Proxy& in,
                        const ZEMBuffFp32Proxy& out) override;
};

}  // namespace zem
