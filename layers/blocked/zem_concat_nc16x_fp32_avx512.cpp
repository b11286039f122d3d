/*
 * Supplies the name under which the 16-lane concat layer logs.
 */
#include "zem/layers/blocked/nc16x_layers.h"

namespace zem {

LogPlace zem_concat_nc16x_fp32_avx512::log_place() const {
  return "zem.zem_concat_nc16x_fp32_avx512";
}

}  // namespace zem
