/*
 * Reads the parameters of a convolution with a relu, by letting the convolution's reader run under
 * the type name "Convolution" and then restoring the real name. A slope may follow, and leads to
 * nothing but a warning.
 */
#include "zem/layers/quant/zemconvrelu_nhwc4_uint8.h"

#include <utility>

#include <json/value.h>

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvReluNhwc4UInt8";

}  // namespace

LogPlace ZEMConvReluNhwc4UInt8::log_place() const { return kTag; }

ZEMErrorCode_ ZEMConvReluNhwc4UInt8::ReadParams(ParamReader& reader) {
  const std::string type = std::exchange(layer_type_, "Convolution");
  const ZEMErrorCode_ code = ZEMConvolution::ReadParams(reader);
  layer_type_ = type;
  // It has no effect, so a missing or strange one is no failure.
  float slope = 0;
  // In text the slope is whatever token is left; in JSON it goes by name.
  if (code == ZEM_OK &&
      (reader.is_text() ? reader.tokens_left() > 0 : reader.json()["slope"].isNumeric())) {
    reader.Float("slope", slope);
  }
  if (slope != 0) {
    ZEM_LOG_AT(kLogWarning, log_place(),
               "uint8 networks take the slope as 0, layer name:%s, slope:%g", name_.c_str(), slope);
  }
  return code;
}

}  // namespace zem
