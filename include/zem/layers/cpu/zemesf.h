/*
 * Applies a cosine, sine, arctangent or logarithm to a tensor through Row, as oper_type_ selects.
 */
#pragma once

#include "zem/layers/cpu/zempointwise.h"

namespace zem {

// One of the elementary special functions.
class ZEM_API ZEMESF : public ZEMPointwiseLayer {
 public:
  // With int32_t fixed below it, the type can also hold unlisted numbers such as 4, so a value of
  // it needn't be a known operation.
  enum ZEMESFOperType : int32_t { kCos = 0, kSin = 1, kAtan = 2, kLog = 3 };

  ZEMESFOperType oper_type() const { return oper_type_; }
  void set_oper_type(ZEMESFOperType type) { oper_type_ = type; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const override;
  void Row(const float* in, float* out, int width, int channel) const override;
  virtual void LogUnknownOperation() const;

  ZEMESFOperType oper_type_ = kCos;
};

}  // namespace zem
