#pragma once

#include "zem/layers/cpu/zemrelu.h"
#include "zem/layers/quant/int8_pointwise.h"

namespace zem {

// One table of codes serves all channels.
class ZEM_API ZEMReLUINT8 : public Int8Pointwise<ZEMReLU> {
 protected:
  LogPlace log_place() const override;
  int TableCount() const override { return 1; }
};

}  // namespace zem
