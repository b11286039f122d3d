#pragma once

#include <array>

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// Compares square patches of the first input with those of the second that lie up to a displacement
// away. Every displacement has an output channel, row by row from the upper left one.
class ZEM_API ZEMCorrelation : public ZEMPlanarLayer {
 public:
  ZEMErrorCode_ Clear() override;
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs,
                                           Tensors& outputs, bool inplace,
                                           ZEMCalcResourceRequirement& requirement) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

  int corr_multiply() const { return corr_multiply_; }
  int kernel_size() const { return kernel_size_; }
  int max_displacement() const { return max_displacement_; }
  int pad_size() const { return pad_size_; }
  int stride1() const { return stride1_; }
  int stride2() const { return stride2_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  ZEMErrorCode_ PrepareInput(const std::shared_ptr<ZEMRTResource>& rt, size_t index,
                             std::shared_ptr<ZEMTensor>& input) override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;

  int corr_multiply_ = 0;  // 1: the mean product, else the mean absolute difference
  int kernel_size_ = 0;
  int max_displacement_ = 0;
  int pad_size_ = 0;  // below 0 it leaves out patches instead
  int stride1_ = 0;   // between patches
  int stride2_ = 0;   // between displacements
  // The inputs with their borders.
  std::array<std::shared_ptr<ZEMTensor>, 2> pad_tensors_;

 private:
  struct Border {
    int before;  // on top and on the left
    int behind;
  };
  Border border() const;
  // Of displacements to either side.
  int reach() const { return max_displacement_ / stride2_; }
  ZEMBlobDimension_ OutputSize(const ZEMBlobDimension_& input) const;
};

}  // namespace zem
