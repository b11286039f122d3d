/*
 * Builds one layer out of three inner ones: batch normalisation, scale and PReLU. The order of the
 * Add calls matters, since the composite loads and runs them in that order.
 */
#include "zem/layers/cpu/zembnscaleprelu.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMBnScalePReLU";

}  // namespace

LogPlace ZEMBnScalePReLU::log_place() const { return kTag; }

ZEMErrorCode_ ZEMBnScalePReLU::ReadParams(ParamReader&) {
  CreateHelperBn(torchbn_);
  CreateHelperScale(scale_);
  CreateHelperPReLU(prelu_);
  Add({torchbn_, "_bn", "load bn param failed", nullptr, "forward bn failed"});
  Add({scale_, "_scale", "load scale param failed", nullptr, "forward _scale failed"});
  Add({prelu_, "_prelu", "load prelu param failed", nullptr, "forward _prelu failed"});
  return ZEM_OK;
}

}  // namespace zem
