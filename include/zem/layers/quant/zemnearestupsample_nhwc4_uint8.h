/*
 * Nearest upsampling of uint8 pixels, built only by copying an existing plain layer.
 */
#pragma once

#include "zem/layers/cpu/zemnearestupsample.h"
#include "zem/layers/quant/uint8_move.h"

namespace zem {

class ZEM_API ZEMNearestUpsampleNhwc4UInt8 : public Uint8Move<ZEMNearestUpsample> {
 public:
  using Uint8Move::Uint8Move;

  // Until SyncParamToDev has run, tables_ is empty.
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
};

}  // namespace zem
