#include "zem/layers/cpu/zemconvactivation.h"

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvActivation";

}  // namespace

LogPlace ZEMConvActivation::log_place() const { return kTag; }

ZEMErrorCode_ ZEMConvActivation::ReadParams(ParamReader& reader) {
  if (reader.is_text()) return ZEM_NOT_SUPPORTED;
  reader.Text("activation_type", activation_type_).OptionalText("platform", platform_);
  if (reader.code() != ZEM_OK) return reader.code();
  CreateHelperConv(conv_);
  Add({conv_, "_conv", "load conv param failed", "Convolution", "forward conv failed"});
  if (activation_type_ == "Clip") {
    CreateHelperClip(clip_);
    Add({clip_, "_clip", "load clip param failed", "Clip", "forward clip failed"});
  } else if (activation_type_ == "PReLU") {
    CreateHelperPReLU(prelu_);
    Add({prelu_, "_prelu", "load prelu param failed", "PReLU", "forward prelu failed"});
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMConvActivation::CalcLayerGflops(std::shared_ptr<ZEMRTResource> rt, Tensors& inputs,
                                                 Tensors& outputs, LayerStats& stats) {
  return CalcInnerGflops(rt, inputs, outputs, stats);
}

}  // namespace zem
