/*
 * Runs deconvolution on Direct3D textures in one of two ways. Where ComputesInParts holds, Forward
 * makes a single pass over the input with weights that SyncParamToDev has packed and uploaded.
 * Elsewhere the base class leads: PreConvImpl spreads the input over a canvas of zeros, the
 * convolution from CreateHelperConv runs on it, and CutConvolutionOutput takes the border off the
 * result. This layer's own passes go through RunStep, which creates a shader on first use and
 * keeps it in the state of the device.
 */
#include "d3d/layers/zemdeconvolution_d3d.h"

#include "d3d/layers/deconv_parts.h"
#include "d3d/layers/zemconvolution_d3d.h"
#include "platform/half.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMDeconvolutionD3D";

struct SizeInfoBuffer {
  int32_t stride_x, stride_y;
  int32_t pad_x, pad_y;  // the canvas's border
};

// What CutBorder takes off at the left and top; the size of the output settles the rest.
struct OutputSizeInfo {
  int32_t pad_x, pad_y;
};

// Both programs move texels as they are, between textures of one format.
void FillCanvas(ProgramPass& pass) {
  const DeviceView& in = pass.bound.t[0];
  const DeviceView& canvas = pass.bound.u[1];
  const auto sizes = pass.bound.Constants<SizeInfoBuffer>(0);
  const int texel_size = canvas.format->texel_size();
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      uint8_t* to = canvas.row(y, z);
      std::memset(to, 0, canvas.width * texel_size);
      // Strides of 2 and pads of 1 put input rows 0, 1, 2 on canvas rows 1, 3, 5; row 2 gives dy =
      // 1 and stays 0. The sign is tested first because dy = -2 would pass the remainder and ask
      // for input row -1.
      const int dy = y - sizes.pad_y;
      if (dy < 0 || dy % sizes.stride_y != 0 || dy / sizes.stride_y >= in.height) continue;
      SpreadTexels(in.row(dy / sizes.stride_y, z), in.width, texel_size, sizes.stride_x,
                   to + sizes.pad_x * texel_size);
    }
  }
}

void CutBorder(ProgramPass& pass) {
  const DeviceView& out = pass.bound.u[1];
  const auto sizes = pass.bound.Constants<OutputSizeInfo>(0);
  const int texel_size = out.format->texel_size();
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      // Pads of 1 make output texel (0, 0) the uncut texel (1, 1).
      std::memcpy(out.row(y, z), pass.bound.t[0].row(y + sizes.pad_y, z) + sizes.pad_x * texel_size,
                  out.width * texel_size);
    }
  }
}

constexpr Program kPreConv = {.run = FillCanvas, .frame = {'u', 1}};
constexpr Program kCut = {.run = CutBorder, .frame = {'u', 1}};

struct Step {
  const Program& program;
  const char* name;
  // Refers to the device's state, so a shader created by RunStep outlasts the step.
  Ref<ID3D11ComputeShader>& shader;
  ID3D11Buffer* sizes;
  // Null for a pass that reads nothing but its source.
  const ConvViews* numbers = nullptr;
};

ZEMErrorCode_ RunStep(ZEMRTResourceD3D& rt, const Step& step, ZEMDataType_ type, ZEMTensor& from,
                      ZEMTensor& to) {
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  ZEMErrorCode_ code = from.GetDataBuff2Read(type, in);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "get data 2 read failed, ret:%d", code);
    return code;
  }
  code = to.GetDataBuff2Write(type, out);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "gen data 2 write failed, ret:%d", code);
    return code;
  }
  if (!step.shader &&
      !CreateComputeShader(rt.device(), &step.program, sizeof(Program), step.shader)) {
    ZEM_LOG(kLogError, kTag, "load %s shader failed", step.name);
    return ZEM_FAILED;
  }
  // FillCanvas and CutBorder count on these slots: the source in t0, the output in u1, the sizes
  // in constant buffer 0.
  const auto run = [&](std::initializer_list<ID3D11ShaderResourceView*> reads) {
    return RunPass(rt.immediate_context(), step.shader, reads,
                   {{1, static_cast<ZEMBuffD3d&>(*out).GetUAV()}}, {step.sizes},
                   GroupsFor(to.dim(), step.program.group));
  };
  ID3D11ShaderResourceView* source = static_cast<ZEMBuffD3d&>(*in).GetSRV();
  return step.numbers ? run({source, step.numbers->weight_srv, step.numbers->bias_srv})
                      : run({source});
}

}  // namespace

// Tells whether one pass can replace the three steps. A 4x4 kernel with strides of 2 can qualify;
// strides of 1 don't, nor does a stride of 3 with a kernel of 2, nor a stream. conv_ is tested
// before it is dereferenced, so the order of the terms matters.
bool DeconvolutionOnDevice::ComputesInParts() const {
  constexpr int kMostSide = 4096;  // places are counted in 32 bits
  const bool spread = stride_h_ > 1 || stride_w_ > 1;
  return spread && stride_h_ <= kernel_h_ && stride_w_ <= kernel_w_ && !cache_on_w_ &&
         !cache_on_h_ && std::max({kernel_h_, kernel_w_, pad_y_, pad_x_}) <= kMostSide && conv_ &&
         HasWeights(*conv_) && IsDenseOrDepthwise(MatrixOf(*conv_));
}

// What fails here shows in the passes.
ZEMErrorCode_ DeconvolutionOnDevice::SyncParamToDev() {
  ZEMDeconvolution::SyncParamToDev();
  const std::shared_ptr<ZEMRTResourceD3D> device = DeviceOf(*this);
  if (!device || !ComputesInParts()) return ZEM_OK;
  ConvNumbers numbers(*conv_);
  // The cast limits the assignment to the geometry; whatever else the matrix took from conv_
  // stays.
  static_cast<ConvGeometry&>(numbers.matrix) = {kernel_h_, kernel_w_, stride_h_, stride_w_, pad_y_,
                                                pad_x_,    1,         1,         group_};
  LargeVector<float> weights = PackDeconvParts(numbers.matrix, numbers.weights);
  // The weights are uploaded as floats in either mode, but here they lose the digits a half can't
  // hold. The cut works in place.
  if (type_ == ZEM_D3D_FP16)
    CutToHalfPrecision(weights.data(), weights.data(), std::ssize(weights));
  ConvViews& views = device_params_.On(*device).parts;
  LogConvUpload(UploadFloats(*device, weights, views.weight_srv), "", kTag);
  LogConvUpload(views.UploadChannels(*device, numbers, type_), ".bias", kTag);
  views.UploadMatrix(*device, numbers);
  return ZEM_OK;
}

ZEMErrorCode_ DeconvolutionOnDevice::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                             Tensors& inputs, Tensors& outputs) {
  // The parts were packed for the channel count of conv_; an input with another count is left to
  // the base.
  if (!ComputesInParts() || MatrixOf(*conv_).inputs != inputs[0]->c())
    return ZEMDeconvolution::Forward(rt, shape_only, inputs, outputs);
  ZEMErrorCode_ code = CheckInput(inputs[0]->dim());
  if (code == ZEM_OK) code = GenerateBlobData(type_, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK || shape_only) return code;
  const std::shared_ptr<ZEMRTResourceD3D> device = WithDevice(rt);
  if (!device) return ZEM_FAILED;
  DeviceParamDeconvolution& state = device_params_.On(*device);
  const Step step = {kDeconvPartsProgram, "deconv", state.shader, state.parts.matrix_buffer,
                     &state.parts};
  code = RunStep(*device, step, type_, *inputs[0], *outputs[0]);
  // The new upload serves the next call; this one still returns its error.
  if (code != ZEM_OK) SyncParamToDev();  // an upload may have lacked memory
  return code;
}

ZEMErrorCode_ DeconvolutionOnDevice::CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) {
  if (type_ == ZEM_D3D_FP32)
    conv = std::make_shared<ZEMConvolutionD3D<ZEMRUNNINGMODE_D3D_FP32>>();
  else
    conv = std::make_shared<ZEMConvolutionD3D<ZEMRUNNINGMODE_D3D_FP16>>();
  return ZEM_OK;
}

ZEMErrorCode_ DeconvolutionOnDevice::PreConvImpl(std::shared_ptr<ZEMRTResource> rt,
                                                 std::shared_ptr<ZEMTensor> source,
                                                 std::shared_ptr<ZEMTensor> canvas) {
  if (calc_data_type() == ZEM_FP32) return ZEMDeconvolution::PreConvImpl(rt, source, canvas);
  const std::shared_ptr<ZEMRTResourceD3D> device = WithDevice(rt);
  if (!device) return ZEM_FAILED;
  DeviceParamDeconvolution& state = device_params_.On(*device);
  // x comes before y here, the reverse of the h, w order in the packed geometry. The pads are the
  // canvas's border, not the pad_x_ and pad_y_ that CutConvolutionOutput removes.
  const SizeInfoBuffer sizes = {stride_w_, stride_h_, deconv_pad_w(), deconv_pad_h()};
  ID3D11Buffer* buffer = state.size_info_buffer.Holding(device->device(), sizes);
  return RunStep(*device, {kPreConv, "preconv", state.preconv_shader, buffer}, type_, *source,
                 *canvas);
}

ZEMErrorCode_ DeconvolutionOnDevice::CutConvolutionOutput(std::shared_ptr<ZEMRTResource> rt,
                                                          std::shared_ptr<ZEMTensor> uncut,
                                                          std::shared_ptr<ZEMTensor> output) {
  const std::shared_ptr<ZEMRTResourceD3D> device = WithDevice(rt);
  if (!device) return ZEM_FAILED;
  // For some groups the inner convolution has computed on the processor.
  ZEMErrorCode_ code = uncut->GenerateData(rt, type_, true, false);
  if (code == ZEM_OK) {
    // An uncut 8x8 result with pads of 1 gives 6x6. CutBorder then reads rows 1 to 6 of it, so
    // this size is what keeps its copies inside the source.
    output->SetDimension(uncut->n(), uncut->w() - 2 * pad_x_, uncut->h() - 2 * pad_y_, uncut->c());
    code = output->GenerateData(rt, type_, false, false);
  }
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "gen data failed, layer name:%s ret:%d", name_.c_str(), code);
    return code;
  }
  DeviceParamDeconvolution& state = device_params_.On(*device);
  ID3D11Buffer* buffer =
      state.output_size_info.Holding(device->device(), OutputSizeInfo{pad_x_, pad_y_});
  return RunStep(*device, {kCut, "setvalue", state.cut_shader, buffer}, type_, *uncut, *output);
}

}  // namespace zem
