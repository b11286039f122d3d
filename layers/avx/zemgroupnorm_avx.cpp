/*
 * Gives the AVX group normalization its name in the log.
 */
#include "zem/layers/avx/zemgroupnorm_avx.h"

namespace zem {

LogPlace ZEMGroupNormAVX::log_place() const { return "zem.ZEMGroupNormAVX"; }

}  // namespace zem
