/*
 * Reads and checks the three ramp settings shared by the layers built on it. ReadParams needs them
 * all at load time, while Config may later change some of them; both walk kSettings and store
 * through the setters, so the range check in Set applies either way.
 */
#include "zem/layers/cpu/zemckramp.h"

#include "layers/cpu/layer_settings.h"

namespace zem {
namespace {

// The order counts: in text form the tokens are read in this order.
constexpr struct {
  const char* key;
  ZEMErrorCode_ (ZEMCKRampLayer::*set)(float);
} kSettings[] = {
    {"similarity", &ZEMCKRampLayer::set_similarity},
    {"smoothness", &ZEMCKRampLayer::set_smoothness},
    {"spill", &ZEMCKRampLayer::set_spill},
};

}  // namespace

ZEMErrorCode_ ZEMCKRampLayer::Set(const char* name, float value, float& field) const {
  // The negated form also refuses NaN, and the old value stays in the field.
  if (!(value > 0 && value <= 1)) {
    ZEM_LOG_AT(kLogError, log_place(), "%s must be a float in (0, 1]", name);
    return ZEM_INVALID_ARGUMENT;
  }
  field = value;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCKRampLayer::set_similarity(float value) {
  return Set("similarity", value, ramps_.similarity);
}

ZEMErrorCode_ ZEMCKRampLayer::set_smoothness(float value) {
  return Set("smoothness", value, ramps_.smoothness);
}

ZEMErrorCode_ ZEMCKRampLayer::set_spill(float value) { return Set("spill", value, ramps_.spill); }

ZEMErrorCode_ ZEMCKRampLayer::ReadParams(ParamReader& reader) {
  reader.ExpectTokens(10);  // the last seven mean nothing
  for (const auto& [key, set] : kSettings) {
    // Starts at 0, which Set refuses, so a setting that was not read cannot pass as a valid one.
    float value = 0;
    if (reader.is_text() || !reader.Has(key)) {
      reader.Float(key, value);
    } else {
      value = NumberOf(reader.json()[key]);
    }
    const ZEMErrorCode_ code = reader.code() == ZEM_OK ? (this->*set)(value) : reader.code();
    if (code != ZEM_OK) return code;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCKRampLayer::Config(const char* text) {
  const Json::Value settings = ReadSettings(text);
  for (const auto& [key, set] : kSettings) {
    if (settings[key].isNull()) continue;
    const ZEMErrorCode_ code = (this->*set)(NumberOf(settings[key]));
    // Settings stored before the bad one stay changed.
    if (code != ZEM_OK) return code;
  }
  return ZEM_OK;
}

}  // namespace zem
