/*
 * Multiplies each channel by its own factor and, if the model has them, adds its own addend.
 * ReadParams must come before LoadBin, which takes the count and has_bias_ from it.
 */
#include "zem/layers/cpu/zemscale.h"

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMScale";

}  // namespace

ZEMErrorCode_ ZEMScale::ReadParams(ParamReader& reader) {
  reader.Int("input_channel_cnt", input_channel_cnt_, 0);
  if (!reader.is_text()) return reader.Flag("scale_bias", has_bias_).code();
  // Unlike other flags this one is no number: models with "01" here have no addends.
  std::string flag;
  reader.Text("scale_bias", flag);
  has_bias_ = flag == "1";
  return reader.code();
}

ZEMErrorCode_ ZEMScale::LoadBin(std::istream& weights) {
  const ZEMErrorCode_ code = ReadWeights(weights, input_channel_cnt_, 0, scale_, kTag);
  // The addends follow the factors in the stream, so the order of the two reads is fixed.
  if (code != ZEM_OK || !has_bias_) return code;
  return ReadWeights(weights, input_channel_cnt_, 0, bias_, kTag);
}

LogPlace ZEMScale::log_place() const { return kTag; }

ZEMErrorCode_ ZEMScale::CheckInput(const ZEMBlobDimension_& dim) const {
  const bool loaded = scale_ && (bias_ || !has_bias_);
  // Row takes the channel as the index, so there must be a factor for each; surplus ones are
  // ignored. Missing addends matter only if has_bias_ is set.
  return loaded && input_channel_cnt_ >= dim.c ? ZEM_OK : ZEM_FAILED;
}

void ZEMScale::Row(const float* in, float* out, int width, int channel) const {
  const float factor = scale_.get()[channel];
  const float addend = has_bias_ ? bias_.get()[channel] : 0.0f;
  MapRow(in, out, width, [=](float x) { return factor * x + addend; });
}

}  // namespace zem
