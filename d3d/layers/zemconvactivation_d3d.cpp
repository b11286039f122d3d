/*
 * Runs a convolution with its activation fused in, in two ways. The first uploads the numbers for
 * a compute program whose name depends on the activation and on whether the layer is depthwise.
 * The second, ConvActivationTex3D, creates a device convolution when parameters are synced and
 * executes it in Forward. It falls back to the processor when the layout or the input's channel
 * count doesn't fit.
 */
#include "d3d/layers/zemconvactivation_d3d.h"

#include "layers/avx/last_step.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvActivationD3D";
constexpr char kTex3DTag[] = "zem.ZEMConvActivationD3DTex3D";
constexpr char kCommonTag[] = "zem.ConvActivation";

}  // namespace

constinit const ShaderTable kConvActivationShaderMapRgba = {{{"Clip", kConvProgram},
                                                             {"PReLU", kConvProgram},
                                                             {"ClipGN", kConvProgram},
                                                             {"PReLUGN", kConvProgram}}};

ZEMErrorCode_ DeviceParamConvActivation::UploadNumbers(ZEMRTResourceD3D& rt,
                                                       const ZEMConvActivation& layer,
                                                       ZEMDataType_ type) {
  if (!layer.conv()) return ZEM_FAILED;
  ConvNumbers numbers(*layer.conv());
  // The activation travels with the convolution's numbers: bounds for a clip, slopes for a PReLU.
  // Both must be set before UploadFused sends them.
  if (layer.clip()) numbers.SetBounds(LastStepOf(*layer.clip()), type);
  if (layer.prelu()) numbers.SetSlopes(*layer.prelu());
  return UploadFused(rt, numbers, type, kTag, kCommonTag);
}

ZEMErrorCode_ CheckConvActivation(const ZEMConvActivation& layer, bool shape_only,
                                  const ZEMTensor& input) {
  const std::shared_ptr<ZEMConvolution> conv = layer.conv();
  if (!conv || CheckConv(*conv, shape_only, input, kCommonTag) != ZEM_OK) return ZEM_FAILED;
  // A shape-only call needs no slopes, so they are checked only for a real pass.
  if (shape_only) return ZEM_OK;
  return CheckLastStep(layer.prelu().get(), conv->output_channel(), kCommonTag);
}

std::optional<std::string> ProgramNameOf(const ZEMConvActivation& layer) {
  const MatrixBuffer conv = MatrixOf(*layer.conv());
  if (!CheckFusedGroups(conv, kTag)) return {};
  // A type such as "ClipGN" is none, and must not find that entry.
  if (!layer.clip() && !layer.prelu()) return "";
  // With groups that CheckFusedGroups accepts, a "Clip" layer finds "Clip", or "ClipGN" when it is
  // depthwise.
  return layer.activation_type() + (conv.depthwise() ? "GN" : "");
}

ConvActivationTex3D::ConvActivationTex3D(ZEMDataType_ type)
    : type_(type), conv2ds_(type, kTex3DTag) {}

// Chooses the activation from the inner layers first and falls back to the type's name, since
// "ReLU" and "ReLU6" have no inner layer. ReLU6 becomes a clamp from 0 to 6.
std::optional<zd3d::Conv2DParams> ConvActivationTex3D::Activation() const {
  using Params = zd3d::Conv2DParams;
  if (prelu_) return Params{Params::kSlopes};
  if (clip_) {
    const LastStep clip = LastStepOf(*clip_);
    return Params{Params::kClamp, clip.low, clip.high};
  }
  if (activation_type_ == "ReLU") return Params{Params::kReLU};
  if (activation_type_ == "ReLU6") return Params{Params::kClamp, 0, 6};
  ZEM_LOG(kLogError, kTex3DTag, "[D3D] Activation Type is not supported, type: %s",
          activation_type_.c_str());
  return {};
}

ZEMErrorCode_ ConvActivationTex3D::CreateConv2D(ZEMRTResourceD3D& rt) {
  const std::optional<zd3d::Conv2DParams> params = Activation();
  if (!params) return ZEM_FAILED;
  if (!prelu_) return conv2ds_.Create(rt, *conv_, *params);
  // Too few slopes are refused by the passes, as the twin's are; spare ones don't count.
  const std::span<const float> slopes = Numbers(prelu_->slope_data(), prelu_->num_slope());
  // A single slope is passed on alone; otherwise one per output channel is needed. For 16 output
  // channels, 20 slopes are cut to the first 16, and 8 leave the device convolution uncreated
  // without an error here.
  const size_t needed = slopes.size() == 1 ? 1 : conv_->output_channel();
  if (slopes.size() < needed) return ZEM_OK;
  return conv2ds_.Create(rt, *conv_, *params, slopes.first(needed));
}

ZEMErrorCode_ ConvActivationTex3D::SyncParamToDev() {
  ZEMConvActivation::SyncParamToDev();
  if (!net()) return ZEM_FAILED;
  const std::shared_ptr<ZEMRTResourceD3D> rt = DeviceOf(*this);
  // Without a device there is nothing to create, and the sync still succeeds.
  const ZEMErrorCode_ code = rt ? CreateConv2D(*rt) : ZEM_OK;
  if (code != ZEM_OK) ZEM_LOG(kLogError, kCommonTag, "sync param to dev failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ConvActivationTex3D::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                           Tensors& inputs, Tensors& outputs) {
  // An unknown activation type is refused here, before the choice between device and processor.
  if (!Activation() || CheckConvActivation(*this, shape_only, *inputs[0]) != ZEM_OK)
    return ZEM_FAILED;
  // The device convolution is made for the matrix's own input count, so an input with another
  // number of channels goes to the processor.
  if (!IsConvLayoutSupported() || MatrixOf(*conv_).inputs != inputs[0]->c())
    return ForwardOnProcessor(rt, shape_only, inputs, outputs);
  if (GenerateBlobData(type_, rt, shape_only, inputs, outputs) != ZEM_OK) return ZEM_FAILED;
  // A shape-only call ends once the outputs have been set up.
  return shape_only ? ZEM_OK : conv2ds_.Execute(rt, *inputs[0], *outputs[0]);
}

ZEMErrorCode_ ConvActivationTex3D::ForwardOnProcessor(const std::shared_ptr<ZEMRTResource>& rt,
                                                      bool shape_only, Tensors& inputs,
                                                      Tensors& outputs) {
  const ZEMErrorCode_ code = ZEMConvActivation::Forward(rt, shape_only, inputs, outputs);
  // For a clip or a PReLU the twin's result is final. The two ReLU types still need their
  // activation, which is applied to the outputs in place.
  if (code != ZEM_OK || clip_ || prelu_) return code;
  const bool bounded = activation_type_ == "ReLU6";
  relu_.set_layer_type(bounded ? "ReLUX" : "ReLU");
  // "ReLUX" takes its upper bound from the slope field, here 6. Type and slope are set on every
  // call, so nothing depends on an earlier one.
  relu_.set_slope(bounded ? 6 : 0);
  return relu_.ForwardInplace(rt, shape_only, outputs);
}

}  // namespace zem
