/*
 * Gives this layer its log tag and the error line written when generating its blob data fails.
 */
#include "zem/layers/blocked/nc16x_layers.h"

namespace zem {

LogPlace zem_eltwise_nc16x_fp32_avx512::log_place() const {
  return "zem.zem_eltwise_nc16x_fp32_avx512";
}

void zem_eltwise_nc16x_fp32_avx512::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "generate blob data failed, ret:%d", code);
}

}  // namespace zem
