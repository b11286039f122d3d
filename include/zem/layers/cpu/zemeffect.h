#pragma once

#include "zem/layers/cpu/effect_settings.h"
#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// The base of the image effects: the output is a picture of the first input's size.
class ZEM_API ZEMEffectLayer : public ZEMPlanarLayer {
 public:
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               Tensors& tensors) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

 protected:
  virtual int OutputChannels(int input_channels) const;
  // For forms that read the channels they need and leave the others.
  virtual bool takes_more_channels() const { return false; }
  // 3 and a log line, which calls the tensor `what`, when it has another number of channels.
  ZEMErrorCode_ CheckChannels(const ZEMTensor& tensor, int channels,
                              const char* what = "input") const;
};

}  // namespace zem
