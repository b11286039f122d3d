/*
 * Gives the AVX instance normalization its name in the log.
 */
#include "zem/layers/avx/zeminstancenorm_avx.h"

namespace zem {

LogPlace ZEMInstanceNormAVX::log_place() const { return "zem.ZEMInstanceNormAVX"; }

}  // namespace zem
