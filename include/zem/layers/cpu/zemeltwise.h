#pragma once

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// The product, the sum or the largest of its inputs, element by element. A sum can have a
// coefficient for every input. Of two inputs, one may have a size of 1, which is repeated.
class ZEM_API ZEMEltwise : public ZEMPlanarLayer {
 public:
  enum ZEMEltWiseOperType : int32_t { kProduct = 0, kSum = 1, kMax = 2 };

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ CalcLayerGflops(std::shared_ptr<ZEMRTResource> rt, Tensors& inputs,
                                Tensors& outputs, LayerStats& stats) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;
  bool AddsAsTheyAre() const override;

  ZEMEltWiseOperType oper_type() const { return oper_type_; }
  void set_oper_type(ZEMEltWiseOperType type) { oper_type_ = type; }
  std::shared_ptr<float> coeffs() const { return coeffs_; }
  int num_coeffs() const { return num_coeffs_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;

  // Whether the operation is known, and has a coefficient for each input.
  ZEMErrorCode_ CheckOperation(const Tensors& inputs) const;
  // Whether the inputs' sizes go together.
  ZEMErrorCode_ CheckSizes(const Tensors& inputs) const;
  virtual void LogUnequalSize(const Tensors& inputs, size_t index) const;
  float CoefficientOf(size_t input) const { return num_coeffs_ > 0 ? coeffs_.get()[input] : 1.0f; }

  ZEMEltWiseOperType oper_type_ = kSum;
  std::shared_ptr<float> coeffs_;
  int num_coeffs_ = 0;  // 0: all are 1
};

}  // namespace zem
