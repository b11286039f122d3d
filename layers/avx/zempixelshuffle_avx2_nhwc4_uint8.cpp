/*
 * Shuffles uint8 codes in the Nhwc4 layout with an AVX2 kernel when group_ is 2 and the processor
 * has AVX2, and through the base class in the other cases.
 */
#include "zem/layers/avx/zempixelshuffle_avx2_nhwc4_uint8.h"

#include "layers/avx/kernels/byte_layers.h"
#include "zem/config/instruction_sets.h"

namespace zem {

LogPlace ZEMPixelShuffleAVX2Nhwc4UInt8::log_place() const {
  return "zem.ZEMPixelShuffleAVX2Nhwc4UInt8";
}

void ZEMPixelShuffleAVX2Nhwc4UInt8::ShuffleCodes(const ZEMBuffNhwc4UInt8Proxy& in,
                                                 const ZEMBuffNhwc4UInt8Proxy& out) {
  if (group_ != 2 || !UseAvx2()) return ZEMPixelShuffleNhwc4UInt8::ShuffleCodes(in, out);
  PixelShuffleByTwoNhwc4UInt8AVX2(in, out);
}

}  // namespace zem
