/*
 * Carries a convolution's parameters and weights from its layer to the device. MatrixOf works out
 * the sizes, ConvNumbers gathers the arrays on the host, ConvViews turns them into textures and a
 * constant buffer, and DeviceParamConv binds these for a pass. The activation must be set before
 * the uploads, since it is part of the constant buffer and decides whether factors are uploaded.
 * Conv2DOnDevices is a way of its own: it hands the same sizes to a ready-made kernel for each
 * device.
 */
#include "d3d/layers/device_conv.h"

#include "layers/avx/conv_state.h"
#include "layers/avx/last_step.h"
#include "platform/half.h"

namespace zem {
namespace {

// Planes of floats, whose texels are the packing that the program wants.
Upload UploadAsFloats(ZEMRTResourceD3D& rt, std::span<const float> values,
                      const ZEMBlobDimension_& dim, ZEMDataType_ type,
                      Ref<ID3D11ShaderResourceView>& view) {
  // The texture is made of floats in both modes. For halves only the values lose precision, in a
  // copy, so the caller's weights stay as they are.
  if (type != ZEM_D3D_FP16) return UploadPlanes(rt, values, dim, ZEM_D3D_FP32, view);
  LargeVector<float> cut(values.size());
  CutToHalfPrecision(values.data(), cut.data(), std::ssize(cut));
  return UploadPlanes(rt, cut, dim, ZEM_D3D_FP32, view);
}

}  // namespace

MatrixBuffer MatrixOf(const ZEMConvolution& conv) {
  MatrixBuffer matrix = {GeometryOf(conv)};
  matrix.outputs = conv.output_channel();
  // Outputs that don't divide evenly among the groups leave `inputs` unset, which HasWeights then
  // takes for a layer without weights.
  if (matrix.outputs > 0 && matrix.outputs % matrix.group == 0) {
    // The data size is the only source of the input channels: 3456 weights of a 3x3 kernel with 32
    // outputs and 2 groups give 3456 / 3 / 3 / 32 * 2 = 24. Too few weights divide down to 0.
    matrix.inputs =
        conv.weight_data_size() / matrix.kernel_h / matrix.kernel_w / matrix.outputs * matrix.group;
  }
  return matrix;
}

bool HasSpareWeights(const ZEMConvolution& conv, const ZEMTensor& input) {
  return conv.group() == 1 && MatrixOf(conv).inputs > input.c();
}

// A missing bias array counts only if the layer says that it has one.
bool HasWeights(const ZEMConvolution& conv) {
  return conv.weight() && (conv.bias() || !conv.has_bias()) && MatrixOf(conv).inputs > 0;
}

ZEMErrorCode_ CheckConv(const ZEMConvolution& conv, bool shape_only, const ZEMTensor& input,
                        const LogPlace& place) {
  // A pass for the sizes runs without weights. Otherwise the weights are looked for first, and
  // CheckInput is asked only if they are there.
  if (shape_only ? conv.output_channel() > 0
                 : HasWeights(conv) && conv.CheckInput(input.dim()) == ZEM_OK) {
    return ZEM_OK;
  }
  ZEM_LOG_AT(kLogError, place,
             "no weights, or the input does not fit the parameters, layer name:%s, "
             "input:[%d,%d,%d,%d], output_channel:%d, kernel:%dx%d, group:%d, weight_data_size:%d",
             conv.name().c_str(), input.n(), input.c(), input.h(), input.w(), conv.output_channel(),
             conv.kernel_h(), conv.kernel_w(), conv.group(), conv.weight_data_size());
  return ZEM_FAILED;
}

ZEMErrorCode_ CheckLastStep(const ZEMLayer* layer, int channels, const LogPlace& place) {
  LastStep step;
  // The step itself is thrown away; only whether the layer could be added to it matters. No layer
  // means no last step, which is fine.
  if (!layer || AddToLastStep(*layer, channels, step)) return ZEM_OK;
  ZEM_LOG_AT(kLogError, place, "no weights for %d channels, layer name:%s", channels,
             layer->name().c_str());
  return ZEM_FAILED;
}

// The weights are only a view of the layer's array, so the layer must outlive the upload. The
// biases are a copy, and stay 0 for a layer without any, so that there is one for each output
// either way.
ConvNumbers::ConvNumbers(const ZEMConvolution& conv) : matrix(MatrixOf(conv)) {
  if (!HasWeights(conv)) return;
  weights = {conv.weight(), static_cast<size_t>(matrix.outputs * matrix.products())};
  biases.resize(matrix.outputs);
  if (conv.has_bias()) std::copy_n(conv.bias(), matrix.outputs, biases.begin());
}

void ConvNumbers::SetBounds(const LastStep& clip, ZEMDataType_ type) {
  float bounds[] = {clip.low, clip.high};
  // The bounds are cut like the weights, so that the clip ends on values a half can hold: 0.1
  // becomes about 0.0999756.
  if (type == ZEM_D3D_FP16) CutToHalfPrecision(bounds, bounds, 2);
  matrix.activation = LastStep::kBounds;
  matrix.low = bounds[0];
  matrix.high = bounds[1];
}

void ConvNumbers::SetSlopes(const ZEMPReLU& prelu) {
  const std::span<const float> slopes = Numbers(prelu.slope_data(), prelu.num_slope());
  matrix.activation = LastStep::kSlopes;
  // A single slope is repeated for each output channel, counted by the biases, so that the factors
  // can have the same dimensions as these.
  if (slopes.size() == 1)
    factors.assign(biases.size(), slopes[0]);
  else
    factors.assign(slopes.begin(), slopes.end());
}

Upload ConvViews::UploadWeights(ZEMRTResourceD3D& rt, const ConvNumbers& numbers,
                                ZEMDataType_ type) {
  const MatrixBuffer& conv = numbers.matrix;
  // Cleared first, so that a layer without weights doesn't keep the view of an earlier upload.
  weight_srv = nullptr;
  if (numbers.weights.empty()) return Upload::kNotFilled;
  // A plane for each output, a row for each input of its group, and the kernel laid out flat: 32
  // outputs, 24 inputs, 2 groups and 3x3 give {1, 32, 12, 9}.
  const ZEMBlobDimension_ dim = {1, conv.outputs, conv.inputs / conv.group,
                                 conv.kernel_h * conv.kernel_w};
  return UploadAsFloats(rt, numbers.weights, dim, type, weight_srv);
}

Upload ConvViews::UploadChannels(ZEMRTResourceD3D& rt, const ConvNumbers& numbers,
                                 ZEMDataType_ type) {
  const MatrixBuffer& conv = numbers.matrix;
  const ZEMBlobDimension_ dim = {1, conv.outputs, 1, 1};
  const Upload upload = UploadAsFloats(rt, numbers.biases, dim, type, bias_srv);
  // The biases stand in until there are factors, so that Run has a view for that slot.
  factor_srv = bias_srv;
  const bool has_factors = conv.affine || conv.activation == LastStep::kSlopes;
  if (upload != Upload::kDone || !has_factors) return upload;
  return UploadAsFloats(rt, numbers.factors, dim, type, factor_srv);
}

bool ConvViews::UploadMatrix(ZEMRTResourceD3D& rt, const ConvNumbers& numbers) {
  matrix_buffer = nullptr;
  return CreateConstantBuffer(rt.device(), &numbers.matrix, sizeof(MatrixBuffer), matrix_buffer);
}

// The value of `upload` is the index into kSteps, so the names must keep the order of the
// enumerators.
bool LogConvUpload(Upload upload, const char* what, const LogPlace& place) {
  constexpr const char* kSteps[] = {"", "CreateRGBATexture", "UpdateD3dRGBAConvWeight",
                                    "CreateSRV"};
  if (upload == Upload::kDone) return true;
  ZEM_LOG_AT(kLogError, place, "%s%s.fail", kSteps[static_cast<int>(upload)], what);
  return false;
}

ZEMErrorCode_ DeviceParamConv::UploadFused(ZEMRTResourceD3D& rt, const ConvNumbers& numbers,
                                           ZEMDataType_ type, const LogPlace& place,
                                           const LogPlace& texture_place) {
  if (!IsDenseOrDepthwise(numbers.matrix)) {
    ZEM_LOG_AT(kLogError, place, "SyncConvWeight.fail.OnlySupportGroup1andn");
    return ZEM_FAILED;
  }
  // The channels are not tried once the weights have failed. The constant buffer comes last, when
  // both are there.
  if (UploadWeights(rt, numbers, type) != Upload::kDone ||
      UploadChannels(rt, numbers, type) != Upload::kDone) {
    const bool has_slopes = numbers.matrix.activation == LastStep::kSlopes;
    // Tells missing numbers from a device that refuses: 16 slopes for 32 biases get the extra
    // line, but the code returned is the same.
    if (numbers.weights.empty() || (has_slopes && numbers.factors.size() < numbers.biases.size())) {
      ZEM_LOG_AT(kLogError, texture_place, "the weights are missing or too few");
    }
    ZEM_LOG_AT(kLogError, texture_place, "create texture failed");
    return ZEM_ALLOC_FAILED;
  }
  return UploadMatrix(rt, numbers) ? ZEM_OK : ZEM_FAILED;
}

ZEMErrorCode_ DeviceParamConv::Run(const LayerPass& pass) const {
  return pass.Run({pass.in.GetSRV(), weight_srv, bias_srv, factor_srv}, {{0, pass.out.GetUAV()}},
                  {matrix_buffer});
}

bool CheckFusedGroups(const MatrixBuffer& conv, const LogPlace& place) {
  if (IsDenseOrDepthwise(conv)) return true;
  ZEM_LOG_AT(kLogError, place, "LoadShader.fail.Only.Support.Group.1.and.N");
  return false;
}

ZEMErrorCode_ Conv2DOnDevices::Create(ZEMRTResourceD3D& rt, const ZEMConvolution& conv,
                                      zd3d::Conv2DParams params, std::span<const float> slopes) {
  const MatrixBuffer matrix = MatrixOf(conv);
  // Not an error here: no kernel is made, and it is Execute that fails for want of one.
  if (!HasWeights(conv) || !FitsConv2D(matrix)) return ZEM_OK;
  params.KernelH = matrix.kernel_h;
  params.KernelW = matrix.kernel_w;
  params.StrideH = matrix.stride_h;
  params.StrideW = matrix.stride_w;
  params.DilateH = matrix.dilate_y;
  params.DilateW = matrix.dilate_x;
  // One pad serves both sides, as MatrixBuffer has a single number for each axis.
  params.PadL = params.PadR = matrix.pad_x;
  params.PadT = params.PadB = matrix.pad_y;
  params.InC = matrix.inputs;
  params.OutC = matrix.outputs;
  params.Groups = matrix.group;
  params.HasBias = conv.has_bias();
  auto kernel = std::make_shared<zd3d::Conv2DD3D>();
  if (!kernel->Create(rt.device(), rt.immediate_context(), type_ == ZEM_D3D_FP32, &params,
                      conv.weight(), conv.has_bias() ? conv.bias() : nullptr, slopes.data(),
                      slopes.size())) {
    ZEM_LOG_AT(kLogError, place_, "[D3D] Conv2D Create failed");
    return ZEM_FAILED;
  }
  // Where the device has a kernel already, the new one is dropped, so weights that change later
  // don't reach it.
  if (!kernels_.Find(&rt)) kernels_.On(rt) = std::move(kernel);
  return ZEM_OK;
}

ZEMErrorCode_ Conv2DOnDevices::Execute(const std::shared_ptr<ZEMRTResource>& rt, ZEMTensor& input,
                                       ZEMTensor& output) {
  ZEMBuffD3d* in = TextureToRead(input, type_);
  // The output is opened only if the input was, and a null `in` ends the test below before its
  // view is asked for.
  ZEMBuffD3d* out = in ? TextureToWrite(output, type_) : nullptr;
  if (!out || !in->GetSRV() || !out->GetUAV()) return ZEM_FAILED;
  const auto failed = [this](const char* what) {
    ZEM_LOG_AT(kLogError, place_, "[D3D] %s", what);
    return ZEM_FAILED;
  };
  // No kernel at all means that Create made none; the next message means that other devices have
  // one, but not this one.
  if (kernels_.begin() == kernels_.end()) return failed("_conv2ds vector is empty");
  const std::shared_ptr<zd3d::Conv2DD3D>* kernel = kernels_.Find(WithDevice(rt).get());
  if (!kernel) return failed("_conv2ds map can not find the run time");
  const bool done = (*kernel)->Execute(in->GetSRV(), out->GetUAV(), in->n(), in->h(), in->w(),
                                       out->h(), out->w());
  return done ? ZEM_OK : failed("Conv2D Execute failed");
}

}  // namespace zem
