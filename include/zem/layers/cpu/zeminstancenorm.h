#pragma once

#include "zem/layers/cpu/zemnorm.h"

namespace zem {

// Normalises every plane, then applies a factor and an addend of the channel. Only JSON
// descriptions give these.
class ZEM_API ZEMInstanceNorm : public ZEMNormLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const override;
  int64_t RowsPerSet(const ZEMBlobDimension_& dim) const override;
  Learned learned() const override;

  std::shared_ptr<float> gamma_;
  std::shared_ptr<float> beta_;
  int output_channel_cnt_ = 0;  // the length of both
  bool has_gamma_ = false;
  bool has_beta_ = false;
};

}  // namespace zem
