/*
 * Takes the maximum of uint8 codes under each window for the given band of output rows, with an
 * AVX2 kernel where possible and the base class otherwise. The leading false means no averaging.
 */
#include "zem/layers/avx/zempooling_avx2_nhwc4_uint8.h"

#include "layers/avx/kernels/pooling.h"
#include "zem/config/instruction_sets.h"

namespace zem {

LogPlace ZEMPoolingAVX2Nhwc4UInt8::log_place() const { return "zem.ZEMPoolingAVX2Nhwc4UInt8"; }

void ZEMPoolingAVX2Nhwc4UInt8::PoolCodes(const ZEMBuffNhwc4UInt8Proxy& in,
                                         const ZEMBuffNhwc4UInt8Proxy& out, Band rows) const {
  if (!UseAvx2()) return ZEMPoolingNhwc4UInt8::PoolCodes(in, out, rows);
  MaxPoolNhwc4UInt8AVX2({false, kernel_w_, kernel_h_, stride_w_, stride_h_}, in, out,
                        LeftOf(in, out), TopOf(in, out), rows);
}

}  // namespace zem
