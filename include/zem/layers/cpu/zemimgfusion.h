#pragma once

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// Lays a foreground over a background of three channels, as opaque as a mask from 0 to 255 says.
class ZEM_API ZEMImgFusion : public ZEMPlanarLayer {
 public:
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               Tensors& tensors) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
};

}  // namespace zem
