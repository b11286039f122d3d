#pragma once

#include "zem/layers/cpu/zemnorm.h"

namespace zem {

// Normalises every picture, plane or row, then applies a factor and an addend of the position in
// it. Only JSON descriptions say which.
class ZEM_API ZEMLayerNorm : public ZEMNormLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

 protected:
  enum NormAxis { kPicture = 1, kPlane = 2, kRow = 3 };  // the first axis that is normalised

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const override;
  int64_t RowsPerSet(const ZEMBlobDimension_& dim) const override;
  Learned learned() const override;

  std::shared_ptr<float> weight_;
  std::shared_ptr<float> bias_;
  bool elementwise_affine_ = true;
  int param_length_ = 0;  // the length of both
  int norm_axis_ = 0;
};

}  // namespace zem
