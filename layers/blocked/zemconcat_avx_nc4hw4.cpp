/*
 * Supplies the log tag and the message for inputs that can't be joined; when blocks aren't joined,
 * the parent words it, otherwise both full shapes are printed.
 */
#include "zem/layers/blocked/nc4hw4_layers.h"

namespace zem {

LogPlace ZEMConcatAVXNc4hw4::log_place() const { return "zem.ConcatAVXNc4hw4"; }

void ZEMConcatAVXNc4hw4::LogUnequalSize(const Tensors& inputs, int index) const {
  if (!joins_blocks()) return ZEMConcatAVX::LogUnequalSize(inputs, index);
  const ZEMBlobDimension_ dim = inputs[index]->dim(), first = inputs[0]->dim();
  ZEM_LOG_AT(kLogError, log_place(),
             "concat wrong with concat_c !! bot[%d][%d,%d,%d,%d] bot[0][%d,%d,%d,%d]", index, dim.n,
             dim.c, dim.h, dim.w, first.n, first.c, first.h, first.w);
}

}  // namespace zem
