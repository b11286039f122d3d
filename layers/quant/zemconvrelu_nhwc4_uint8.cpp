#include "zem/layers/quant/zemconvrelu_nhwc4_uint8.h"

#include <utility>

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvReluNhwc4UInt8";

}  // namespace

LogPlace ZEMConvReluNhwc4UInt8::log_place() const { return kTag; }

ZEMErrorCode_ ZEMConvReluNhwc4UInt8::ReadParams(ParamReader& reader) {
  const std::string type = std::exchange(layer_type_, "Convolution");
  const ZEMErrorCode_ code = ZEMConvolution::ReadParams(reader);
  layer_type_ = type;
  return code;
}

}  // namespace zem
