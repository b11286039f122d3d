/*
 * Changes only which inner scale layer the batch norm creates.
 */
#pragma once

#include "zem/layers/cpu/zemtorchbn.h"

namespace zem {

class ZEM_API ZEMTorchBnAVX : public ZEMTorchBn {
 public:
  ZEMErrorCode_ CreateInnerScale() override;
};

}  // namespace zem
