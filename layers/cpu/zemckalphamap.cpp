/*
 * Applies AlphaMap to the input over the full output height, with bounds that ReadBounds takes
 * from the parameters, two tokens in text form.
 */
#include "zem/layers/cpu/zemckalphamap.h"

#include "layers/cpu/effect_planes.h"
#include "layers/cpu/layer_settings.h"

namespace zem {

LogPlace ZEMCKAlphaMap::log_place() const { return "zem.ZEMCKAlphaMap"; }

ZEMErrorCode_ ZEMCKAlphaMap::ReadParams(ParamReader& reader) {
  return ReadBounds(reader.ExpectTokens(2), bounds_);
}

void ZEMCKAlphaMap::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  AlphaMap(bounds_, in[0], out, {0, out.h});
}

}  // namespace zem
