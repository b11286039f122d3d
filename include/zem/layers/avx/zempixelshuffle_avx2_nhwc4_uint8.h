/*
 * Overrides only how ZEMPixelShuffleNhwc4UInt8 rearranges byte codes from one buffer to another,
 * and the log place.
 */
#pragma once

#include "zem/layers/quant/zempixelshuffle_nhwc4_uint8.h"

namespace zem {

class ZEM_API ZEMPixelShuffleAVX2Nhwc4UInt8 : public ZEMPixelShuffleNhwc4UInt8 {
 protected:
  LogPlace log_place() const override;
  void ShuffleCodes(const ZEMBuffNhwc4UInt8Proxy& in, const ZEMBuffNhwc4UInt8Proxy& out) override;
};

}  // namespace zem
