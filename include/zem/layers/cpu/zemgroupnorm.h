#pragma once

#include "zem/layers/cpu/zeminstancenorm.h"

namespace zem {

// Normalises groups of channels instead of single ones.
class ZEM_API ZEMGroupNorm : public ZEMInstanceNorm {
 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const override;
  int64_t RowsPerSet(const ZEMBlobDimension_& dim) const override;

  // Of an input with so many channels.
  virtual int channels_per_group(int /*channels*/) const {
    return group_ > 0 ? output_channel_cnt_ / group_ : 0;
  }

  int group_ = 0;
};

}  // namespace zem
