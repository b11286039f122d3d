/*
 * Passes a one-channel plane through AlphaAdjust with the layer's ramp settings, covering the full
 * output height in one call.
 */
#include "zem/layers/cpu/zemckalphaadjust.h"

#include "layers/cpu/effect_planes.h"

namespace zem {

LogPlace ZEMCKAlphaAdjust::log_place() const { return "zem.ZEMCKAlphaAdjust"; }

ZEMErrorCode_ ZEMCKAlphaAdjust::CheckInputs(const Tensors& inputs) const {
  return CheckChannels(*inputs[0], 1);
}

void ZEMCKAlphaAdjust::Compute(const std::vector<ZEMBuffFp32Proxy>& in,
                               const ZEMBuffFp32Proxy& out) {
  AlphaAdjust(ramps(), in[0], out, {0, out.h});
}

}  // namespace zem
