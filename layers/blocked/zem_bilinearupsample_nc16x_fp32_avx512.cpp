/*
 * Gives the 16-lane bilinear upsampling its name in the log and the message for blob data that
 * couldn't be generated.
 */
#include "zem/layers/blocked/nc16x_layers.h"

namespace zem {

LogPlace zem_bilinearupsample_nc16x_fp32_avx512::log_place() const {
  return "zem.zem_bilinearupsample_nc16x_fp32_avx512";
}

void zem_bilinearupsample_nc16x_fp32_avx512::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "generateblobdata failed, ret:%d", code);
}

}  // namespace zem
