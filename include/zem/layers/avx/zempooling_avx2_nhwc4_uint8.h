/*
 * Overrides only the pooling of byte codes, which is const and is handed one band of rows per
 * call.
 */
#pragma once

#include "zem/layers/quant/zempooling_nhwc4_uint8.h"

namespace zem {

class ZEM_API ZEMPoolingAVX2Nhwc4UInt8 : public ZEMPoolingNhwc4UInt8 {
 protected:
  LogPlace log_place() const override;
  void PoolCodes(const ZEMBuffNhwc4UInt8Proxy& in, const ZEMBuffNhwc4UInt8Proxy& out,
                 Band rows) const override;
};

}  // namespace zem
