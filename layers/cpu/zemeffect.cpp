/*
 * Provides the shared part of layers whose result keeps the batch, height and width of the first
 * input, while OutputChannels sets the number of channels, here one.
 */
#include "zem/layers/cpu/zemeffect.h"

namespace zem {

ZEMErrorCode_ ZEMEffectLayer::ForwardInplace(std::shared_ptr<ZEMRTResource>, bool, Tensors&) {
  return ZEM_NOT_SUPPORTED;
}

ZEMErrorCode_ ZEMEffectLayer::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                     const Tensors& inputs) {
  dim = inputs[0]->dim();
  dim.c = OutputChannels(dim.c);
  return ZEM_OK;
}

int ZEMEffectLayer::OutputChannels(int) const { return 1; }

// Surplus channels pass only where takes_more_channels() allows them; too few are refused in any
// case.
ZEMErrorCode_ ZEMEffectLayer::CheckChannels(const ZEMTensor& tensor, int channels,
                                            const char* what) const {
  const int found = tensor.dim().c;
  if (found == channels || (found > channels && takes_more_channels())) return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "%s must has %d channel get %d", what, channels, found);
  return ZEM_NOT_SUPPORTED;
}

}  // namespace zem
