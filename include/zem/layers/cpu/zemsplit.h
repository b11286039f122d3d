#pragma once

#include "zem/net/zemlayer.h"

namespace zem {

// Gives every output its input's own buffers. Nets are loaded without such layers: what reads an
// output reads the input.
class ZEM_API ZEMSplit : public ZEMLayer {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
};

}  // namespace zem
