/*
 * Names the layer in the log and reports, with its code, a failure to generate blob data.
 */
#include "zem/layers/blocked/nc8x_layers.h"

namespace zem {

LogPlace zem_eltwise_nc8x_fp32_fma::log_place() const { return "zem.zem_eltwise_nc8x_fp32_fma"; }

void zem_eltwise_nc8x_fp32_fma::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "generate blob data failed, ret:%d", code);
}

}  // namespace zem
