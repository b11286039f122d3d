/*
 * Supplies the 8-lane concat layer's log name and its message about an input whose size doesn't
 * fit the first one's.
 */
#include "zem/layers/blocked/nc8x_layers.h"

namespace zem {

LogPlace zem_concat_nc8x_fp32_fma::log_place() const { return "zem.zem_concat_nc8x_fp32_fma"; }

// Both sizes are printed as n, c, w, h, with the width ahead of the height.
void zem_concat_nc8x_fp32_fma::LogUnequalSize(const Tensors& inputs, int index) const {
  const ZEMBlobDimension_ dim = inputs[index]->dim(), first = inputs[0]->dim();
  ZEM_LOG_AT(kLogError, log_place(),
             "concat wrong enter !!bot[%d][%d,%d,%d,%d] bot[0][%d,%d,%d,%d]", index, dim.n, dim.c,
             dim.w, dim.h, first.n, first.c, first.w, first.h);
}

}  // namespace zem
