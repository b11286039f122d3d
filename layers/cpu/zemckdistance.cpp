/*
 * Holds the key colour and weights shared by layers that measure how far pixels are from a colour.
 * Both ReadParams and Config end in set_chroma_color, which the concrete layers build on
 * ConvertColor to range-check the colour and turn it into luma, chroma and hue. Compute in those
 * layers then reads key_.
 */
#include "zem/layers/cpu/zemckdistance.h"

#include <algorithm>
#include <cmath>

#include "layers/cpu/effect_rows.h"
#include "layers/cpu/layer_settings.h"

namespace zem {
namespace {

bool HasColor(const Json::Value& settings) {
  return !settings["r"].isNull() && !settings["g"].isNull() && !settings["b"].isNull();
}

// Whatever is no colour comes out above 255.
uint32_t ToComponent(const Json::Value& value) {
  // The clamp keeps the cast to int defined. Negative results wrap when returned as unsigned: -3
  // becomes 4294967293, which ConvertColor rejects, and NaN takes the same path through -1.
  const double number = std::floor(NumberOf(value));
  return std::isnan(number) ? -1 : static_cast<int>(std::clamp<double>(number, INT_MIN, INT_MAX));
}

float ToWeight(const Json::Value& value) { return value.isNull() ? 0 : NumberOf(value); }

}  // namespace

ZEMErrorCode_ ZEMCKDistanceLayer::SetColorFrom(const Json::Value& settings) {
  return set_chroma_color(ToComponent(settings["r"]), ToComponent(settings["g"]),
                          ToComponent(settings["b"]));
}

ZEMErrorCode_ ZEMCKDistanceLayer::ReadParams(ParamReader& reader) {
  if (!reader.is_text()) {
    return HasColor(reader.json()) ? SetColorFrom(reader.json()) : ZEM_PARAM_FAILED;
  }
  int r = 0, g = 0, b = 0;
  reader.ExpectTokens(10).Int("r", r).Int("g", g).Int("b", b);  // the other seven mean nothing
  return reader.code() == ZEM_OK ? set_chroma_color(r, g, b) : reader.code();
}

ZEMErrorCode_ ZEMCKDistanceLayer::Config(const char* text) {
  const Json::Value settings = ReadSettings(text);
  // Without all three components nothing is changed, not even the weights, and the call still
  // succeeds.
  if (!HasColor(settings)) return ZEM_OK;
  const float luma_weight = ToWeight(settings["luma_weight"]);
  const float h_weight = ToWeight(settings["h_weight"]);
  if (!std::isfinite(luma_weight) || !std::isfinite(h_weight)) {
    ZEM_LOG_AT(kLogError, log_place(), "luma_weight and h_weight must be floats");
    return ZEM_INVALID_ARGUMENT;
  }
  // The colour goes first, so a rejected one leaves the old weights in place.
  const ZEMErrorCode_ code = SetColorFrom(settings);
  if (code != ZEM_OK) return code;
  key_.luma_weight = luma_weight;
  // The two luma weights add up to 1: 0.25 is stored with 0.75.
  key_.neg_luma_weight = 1 - luma_weight;
  key_.h_weight = h_weight;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCKDistanceLayer::CheckInputs(const Tensors& inputs) const {
  return CheckChannels(*inputs[0], 3);
}

ZEMErrorCode_ ZEMCKDistanceLayer::ConvertColor(uint32_t r, uint32_t g, uint32_t b, float& y,
                                               float& u, float& v, float& hue) const {
  // One upper limit is enough, since negative values arrive wrapped to large ones. On failure the
  // outputs stay untouched.
  if (std::max({r, g, b}) > 255) {
    ZEM_LOG_AT(kLogError, log_place(), "r g b must be a uint32_t in [0, 255] get (%d, %d, %d)",
               static_cast<int>(r), static_cast<int>(g), static_cast<int>(b));
    return ZEM_INVALID_ARGUMENT;
  }
  const Rgb color = {static_cast<float>(r), static_cast<float>(g), static_cast<float>(b)};
  const Yuv yuv = ToYuv(color);
  y = yuv.y;
  u = yuv.u;
  v = yuv.v;
  hue = Hue(color);
  return ZEM_OK;
}

}  // namespace zem
