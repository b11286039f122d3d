/*
 * Gives the 8-lane bilinear upsampling its name in the log and the message for blob data that
 * couldn't be generated.
 */
#include "zem/layers/blocked/nc8x_layers.h"

namespace zem {

LogPlace zem_bilinearupsample_nc8x_fp32_fma::log_place() const {
  return "zem.zem_bilinearupsample_nc8x_fp32_fma";
}

void zem_bilinearupsample_nc8x_fp32_fma::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "generateblobdata failed, ret:%d", code);
}

}  // namespace zem
