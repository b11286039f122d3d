/*
 * Does the work of ZEMFilter with bounds added: they are read after the kernel size and handed to
 * the same Filter routine.
 */
#include "zem/layers/cpu/zemfilternorm.h"

#include "layers/cpu/effect_planes.h"
#include "layers/cpu/layer_settings.h"
#include "net/param_reader.h"

namespace zem {

LogPlace ZEMFilterNorm::log_place() const { return "zem.ZEMFilterNorm"; }

ZEMErrorCode_ ZEMFilterNorm::ReadParams(ParamReader& reader) {
  return ReadBounds(ReadKernelSize(reader.ExpectTokens(4)), bounds_);
}

ZEMErrorCode_ ZEMFilterNorm::CheckInputs(const Tensors& inputs) const {
  // CheckChannels decides first here, while the base class alone would take any positive number of
  // channels.
  const ZEMErrorCode_ code = CheckChannels(*inputs[0], 1);
  return code == ZEM_OK ? ZEMFilter::CheckInputs(inputs) : code;
}

void ZEMFilterNorm::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  Filter(taps(), &bounds_, in[0], out, {0, out.h});
}

}  // namespace zem
