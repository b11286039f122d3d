#pragma once

#include "zem/layers/cpu/zemdeconvolution.h"

namespace zem {

class ConvInParts;
class ZEMConvolutionAVX;

// Leaves out the canvas's zeros and, unless a stream comes in chunks, the canvas itself.
class ZEM_API ZEMDeconvolutionAVX : public ZEMDeconvolution {
 public:
  ZEMDeconvolutionAVX();
  ~ZEMDeconvolutionAVX() override;

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ Clear() override;

 protected:
  ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) override;
  ZEMErrorCode_ DoConvImpl(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                           Tensors& outputs) override;

 private:
  // The inner convolution, or null for the plain road.
  ZEMConvolutionAVX* FastConv(const ZEMTensor& input) const;
  ZEMErrorCode_ Run(ZEMConvolutionAVX& conv, const std::shared_ptr<ZEMRTResource>& rt,
                    bool on_canvas, Tensors& inputs, Tensors& outputs);

  std::unique_ptr<ConvInParts> parts_;
};

}  // namespace zem
