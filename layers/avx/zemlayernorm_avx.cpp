/*
 * Gives the AVX layer normalization its name in the log.
 */
#include "zem/layers/avx/zemlayernorm_avx.h"

namespace zem {

LogPlace ZEMLayerNormAVX::log_place() const { return "zem.ZEMLayerNormAVX"; }

}  // namespace zem
