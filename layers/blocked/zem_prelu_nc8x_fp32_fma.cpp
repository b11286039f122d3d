/*
 * Gives the PReLU layer in nc8x blocks its log tag.
 */
#include "zem/layers/blocked/nc8x_layers.h"

namespace zem {

LogPlace zem_prelu_nc8x_fp32_fma::log_place() const { return "zem.zem_prelu_nc8x_fp32_fma"; }

}  // namespace zem
