/*
 * Normalizes each channel's plane, with optional learned gamma and beta. ReadParams tells which
 * are present, LoadBin reads just those, and learned() reports an absent one as null.
 */
#include "zem/layers/cpu/zeminstancenorm.h"

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMInstanceNorm";

}  // namespace

ZEMErrorCode_ ZEMInstanceNorm::ReadParams(ParamReader& reader) {
  if (!reader.is_text()) {
    reader.Int("output_channel_cnt", output_channel_cnt_, 0)
        .Flag("has_gamma", has_gamma_)
        .Flag("has_beta", has_beta_);
  }
  return ZEMNormLayer::ReadParams(reader);
}

ZEMErrorCode_ ZEMInstanceNorm::LoadBin(std::istream& weights) {
  ZEMErrorCode_ code = ZEM_OK;
  // Gamma comes first in the stream; without it, beta is at the start.
  if (has_gamma_) code = ReadWeights(weights, output_channel_cnt_, 0, gamma_, log_place());
  if (code != ZEM_OK || !has_beta_) return code;
  return ReadWeights(weights, output_channel_cnt_, 0, beta_, log_place());
}

LogPlace ZEMInstanceNorm::log_place() const { return kTag; }

ZEMErrorCode_ ZEMInstanceNorm::CheckInput(const ZEMBlobDimension_& dim) const {
  if (!has_gamma_ && !has_beta_) return ZEM_OK;
  // A table has to be loaded only if its flag is set. It may have entries to spare: a count of 64
  // suits 32 channels, but not 65.
  const bool loaded = (gamma_ || !has_gamma_) && (beta_ || !has_beta_);
  return loaded && output_channel_cnt_ >= dim.c ? ZEM_OK : ZEM_FAILED;
}

int64_t ZEMInstanceNorm::RowsPerSet(const ZEMBlobDimension_& dim) const { return dim.h; }

ZEMNormLayer::Learned ZEMInstanceNorm::learned() const {
  return {has_gamma_ ? gamma_.get() : nullptr, has_beta_ ? beta_.get() : nullptr};
}

}  // namespace zem
