/*
 * Adjusts a three-channel image with the help of a one-channel map, handing both to ColorAdjust
 * together with the layer's ramp settings.
 */
#include "zem/layers/cpu/zemckcoloradjust.h"

#include "layers/cpu/effect_planes.h"

namespace zem {

LogPlace ZEMCKColorAdjust::log_place() const { return "zem.ZEMCKColorAdjust"; }

ZEMErrorCode_ ZEMCKColorAdjust::CheckInputs(const Tensors& inputs) const {
  ZEMErrorCode_ code = CheckChannels(*inputs[0], 3, "input[0]");
  if (code == ZEM_OK) code = CheckChannels(*inputs[1], 1, "input[1]");
  if (code != ZEM_OK) return code;
  const ZEMBlobDimension_ image = inputs[0]->dim();
  const ZEMBlobDimension_ map = inputs[1]->dim();
  // The map may be larger than the image: 640 by 480 goes with 320 by 240, but one row too few is
  // refused.
  if (map.n >= image.n && map.h >= image.h && map.w >= image.w) return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "input[1] is smaller than input[0], n:%d, h:%d, w:%d", map.n,
             map.h, map.w);
  return ZEM_NOT_SUPPORTED;
}

void ZEMCKColorAdjust::Compute(const std::vector<ZEMBuffFp32Proxy>& in,
                               const ZEMBuffFp32Proxy& out) {
  ColorAdjust(ramps(), in[0], in[1], out, {0, out.h});
}

}  // namespace zem
