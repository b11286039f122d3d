#include "zem/layers/cpu/zemconvbnscalerelu.h"

#include <algorithm>
#include <iterator>

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvBnScaleReLU";

// What stands behind the convolution.
constexpr struct {
  const char* type;
  bool norm_and_scale;
  const char* relu;  // its type string
} kForms[] = {
    {"ConvTorchBnScaleRelu", true, "ReLU"},
    {"ConvTorchBnScaleReluX", true, "ReLUX"},
    {"ConvTorchBnScale", true, nullptr},
    {"ConvolutionReLU", false, "ReLU"},
};

}  // namespace

LogPlace ZEMConvBnScaleReLU::log_place() const { return kTag; }

ZEMErrorCode_ ZEMConvBnScaleReLU::ReadParams(ParamReader&) {
  const auto form = std::find_if(std::begin(kForms), std::end(kForms),
                                 [this](const auto& row) { return row.type == layer_type_; });
  if (form == std::end(kForms)) return ZEM_PARAM_FAILED;
  CreateHelperConv(conv_);
  Add({conv_, "_conv", "load conv param failed", "Convolution", "forward conv failed"});
  if (form->norm_and_scale) {
    CreateHelperBn(torchbn_);
    CreateHelperScale(scale_);
    Add({torchbn_, "_bn", "load bn param failed", nullptr, "forward bn failed"});
    Add({scale_, "_scale", "load scale param failed", nullptr, "forward _scale failed"});
  }
  if (form->relu) {
    CreateHelperReLU(relu_);
    Add({relu_, "_relu", "load relu param failed", form->relu, "forward _relu failed"});
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMConvBnScaleReLU::CalcLayerGflops(std::shared_ptr<ZEMRTResource> rt,
                                                  Tensors& inputs, Tensors& outputs,
                                                  LayerStats& stats) {
  return CalcInnerGflops(rt, inputs, outputs, stats);
}

}  // namespace zem
