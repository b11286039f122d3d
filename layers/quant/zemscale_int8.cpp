/*
 * Reads factors and addends stored as integers and turns them into the floats of ZEMScale.
 */
#include "zem/layers/quant/zemscale_int8.h"

#include "layers/quant/codes.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMScaleINT8";

}  // namespace

LogPlace ZEMScaleINT8::log_place() const { return kTag; }

ZEMErrorCode_ ZEMScaleINT8::LoadBin(std::istream& weights) {
  if (!use_int8bin_) return ZEMScale::LoadBin(weights);
  LargeVector<int8_t> factors;
  LargeVector<int32_t> addends;
  ZEMErrorCode_ code =
      RequireTable(HasScales(weight_scale_, 1) && HasScales(input_scale_, 1), *this, kTag);
  // The order is that of the stream: all factors, then the addends.
  if (code == ZEM_OK) code = ReadWeights(weights, input_channel_cnt_, 0, factors, kTag);
  if (code == ZEM_OK && has_bias_)
    code = ReadWeights(weights, input_channel_cnt_, 0, addends, kTag);
  if (code != ZEM_OK) return code;
  scale_ = DividedBy(factors, weight_scale_[0]);
  // Addends carry both scales: with 64 and 20, a stored 1280 means 1.0.
  bias_ = DividedBy(addends, weight_scale_[0] * input_scale_[0]);
  return ZEM_OK;
}

}  // namespace zem
