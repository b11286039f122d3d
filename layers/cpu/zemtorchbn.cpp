/*
 * Normalises each channel by its stored mean and variance, which it turns into one factor and one
 * addend for an inner scale layer that does the work. ReadParams has to come before LoadBin,
 * because input_channel_ sets how many numbers are read.
 */
#include "zem/layers/cpu/zemtorchbn.h"

#include <cmath>

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMTorchBn";

}  // namespace

LogPlace ZEMTorchBn::log_place() const { return kTag; }

ZEMErrorCode_ ZEMTorchBn::ReadParams(ParamReader& reader) {
  reader.Int("input_channel", input_channel_, 1);
  if (!reader.is_text()) return reader.OptionalFloat("eps", eps_).code();
  std::string unused;  // text lines have a second token
  return reader.Text("", unused).code();
}

ZEMErrorCode_ ZEMTorchBn::LoadBin(std::istream& weights) {
  // The means come first in the stream and the variances second, so the two reads can't change
  // places.
  ZEMErrorCode_ code = ReadWeights(weights, input_channel_, 0, mean_, kTag);
  if (code == ZEM_OK) code = ReadWeights(weights, input_channel_, 0, variance_, kTag);
  return code == ZEM_OK ? InitInnerScale() : code;
}

// A net without weights can still be asked for its sizes and its work; the scale refuses to run.
ZEMErrorCode_ ZEMTorchBn::SyncParamToDev() {
  const bool described_only = inner_.empty() && input_channel_ > 0;
  if (described_only && CreateInnerScale() == ZEM_OK && scale_) AddInnerScale();
  return ZEMCompositeLayer::SyncParamToDev();
}

void ZEMTorchBn::AddInnerScale() {
  scale_->set_name(name_ + "_scale");
  scale_->set_net(net());
  scale_->set_input_channel_cnt(input_channel_);
  scale_->set_has_bias(true);
  inner_ = {{scale_, "_scale", "load scale param failed", nullptr, "forward scale failed"}};
}

ZEMErrorCode_ ZEMTorchBn::CreateInnerScale() { return scale_ ? ZEM_OK : Make(scale_); }

ZEMErrorCode_ ZEMTorchBn::InitInnerScale() {
  CreateInnerScale();
  if (!scale_ || !mean_ || !variance_) return ZEM_FAILED;
  const auto factors = std::make_shared<float[]>(input_channel_);
  const auto addends = std::make_shared<float[]>(input_channel_);
  // (x - mean) / deviation is written as x * factor + addend. With mean 2, variance 4 and a tiny
  // eps, the factor is 0.5 and the addend -1, so 6 becomes 2.
  for (int ch = 0; ch < input_channel_; ++ch) {
    const float deviation = std::sqrt(variance_.get()[ch] + eps_);
    factors[ch] = 1.0f / deviation;
    addends[ch] = -mean_.get()[ch] / deviation;
  }
  // The pointers handed over share ownership of the whole arrays, which so outlive this method.
  scale_->set_scale({factors, factors.get()});
  scale_->set_bias({addends, addends.get()});
  AddInnerScale();
  return ZEM_OK;
}

}  // namespace zem
