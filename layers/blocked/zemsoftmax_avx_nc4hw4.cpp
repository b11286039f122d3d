#include "zem/layers/blocked/nc4hw4_layers.h"

namespace zem {

LogPlace ZEMSoftmaxAVXNc4hw4::log_place() const { return "zem.ZEMSoftmaxAVXNc4hw4"; }

// Only the parent works in place. Of shapes it makes the planes and computes nothing.
ZEMErrorCode_ ZEMSoftmaxAVXNc4hw4::ForwardInplace(std::shared_ptr<ZEMRTResource> rt,
                                                  bool shape_only, Tensors& tensors) {
  if (UseBlocks(kType) && !shape_only) return ZEM_NOT_SUPPORTED;
  return ZEMSoftmax::ForwardInplace(std::move(rt), shape_only, tensors);
}

}  // namespace zem
