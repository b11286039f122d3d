/*
 * Applies PReLU in place on blocks of 4 lanes. The parent takes over when blocks aren't used or
 * don't suit; otherwise the data is prepared and, unless just shapes are wanted, Rectify reads and
 * writes the same buffer.
 */
#include "zem/layers/blocked/nc4hw4_layers.h"

namespace zem {

LogPlace ZEMPReLUAVXNc4hw4::log_place() const { return "zem.ZEMPReLUAVX"; }

ZEMErrorCode_ ZEMPReLUAVXNc4hw4::ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                                Tensors& tensors) {
  if (!UseBlocks(kType) || LeavesToParent(tensors, tensors)) {
    return ZEMPReLU::ForwardInplace(std::move(rt), shape_only, tensors);
  }
  std::shared_ptr<ZEMBuff> buff;
  const ZEMErrorCode_ code =
      GenerateOutputBlobDataForSameShapeInplaceMode(rt, shape_only, kType, tensors, buff);
  if (code != ZEM_OK) LogGenerateFailure(code);
  if (code == ZEM_OK && !shape_only) Rectify(*rt, *buff, *buff);
  return code;
}

}  // namespace zem
