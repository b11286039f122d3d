#pragma once

#include "zem/layers/cpu/zemconcat.h"
#include "zem/layers/quant/uint8_move.h"

namespace zem {

class ZEM_API ZEMConcatNhwc4UInt8 : public Uint8Move<ZEMConcat> {
 public:
  using Uint8Move::Uint8Move;

  // Others join another axis than the channels, or add a constant.
  bool fits() const { return axis_ == 1 && concat_mode_ != 1; }
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
};

}  // namespace zem
