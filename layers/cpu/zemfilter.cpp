/*
 * Runs a kernel of loaded weights over the first input. ReadParams has to come before LoadBin,
 * which takes the number of weights from the kernel size, and CheckInputs fails as long as there
 * are no weights.
 */
#include "zem/layers/cpu/zemfilter.h"

#include "layers/cpu/effect_planes.h"
#include "net/param_reader.h"

namespace zem {

LogPlace ZEMFilter::log_place() const { return "zem.ZEMFilter"; }

ParamReader& ZEMFilter::ReadKernelSize(ParamReader& reader) {
  weights_ = nullptr;  // they were those of another size
  return reader.Int("kernel_w", kernel_w_, 1).Int("kernel_h", kernel_h_, 1);
}

ZEMErrorCode_ ZEMFilter::ReadParams(ParamReader& reader) {
  return ReadKernelSize(reader.ExpectTokens(2)).code();
}

ZEMErrorCode_ ZEMFilter::LoadBin(std::istream& weights) {
  // One side is widened first, so the product can't overflow an int.
  return ReadWeights(weights, int64_t{kernel_w_} * kernel_h_, 0, weights_, log_place());
}

ZEMErrorCode_ ZEMFilter::CheckInputs(const Tensors& inputs) const {
  if (!weights_) {
    ZEM_LOG_AT(kLogError, log_place(), "the weights are not loaded, layer name:%s", name_.c_str());
    return ZEM_FAILED;
  }
  return inputs[0]->dim().c > 0 ? ZEM_OK : CheckChannels(*inputs[0], 1);
}

void ZEMFilter::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  // The null is the place of the bounds that ZEMFilterNorm passes.
  Filter(taps(), nullptr, in[0], out, {0, out.h});
}

}  // namespace zem
