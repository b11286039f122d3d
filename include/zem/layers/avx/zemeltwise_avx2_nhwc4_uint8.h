/*
 * Overrides how two buffers of byte codes are added into a third; the rest is inherited from
 * ZEMEltwiseNhwc4UInt8.
 */
#pragma once

#include "zem/layers/quant/zemeltwise_nhwc4_uint8.h"

namespace zem {

class ZEM_API ZEMEltwiseAVX2Nhwc4UInt8 : public ZEMEltwiseNhwc4UInt8 {
 protected:
  LogPlace log_place() const override;
  void AddCodes(const ZEMBuffNhwc4UInt8Proxy& a, const ZEMBuffNhwc4UInt8Proxy& b,
                const ZEMBuffNhwc4UInt8Proxy& out) override;
};

}  // namespace zem
