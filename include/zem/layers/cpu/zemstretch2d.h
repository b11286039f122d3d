#pragma once

#include "zem/layers/cpu/zemnearestupsample.h"

namespace zem {

// Repeats every element along the width.
class ZEM_API ZEMStretch2d : public ZEMNearestUpsample {
 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  bool takes_further_outputs() const override { return false; }
};

}  // namespace zem
