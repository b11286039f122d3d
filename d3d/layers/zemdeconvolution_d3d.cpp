#include "d3d/layers/zemdeconvolution_d3d.h"

#include "d3d/layers/zemconvolution_d3d.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMDeconvolutionD3D";

struct SizeInfoBuffer {
  int32_t stride_x, stride_y;
  int32_t pad_x, pad_y;  // the canvas's border
};

struct OutputSizeInfo {
  int32_t pad_x, pad_y;
};

// Both programs move texels as they are, between textures of one format.
template <int kTexelSize>
void SpreadRow(const uint8_t* from, int count, int64_t stride, uint8_t* to) {
  for (int x = 0; x < count; ++x)
    std::memcpy(to + x * stride * kTexelSize, from + x * kTexelSize, kTexelSize);
}

void FillCanvas(ProgramPass& pass) {
  const DeviceView& in = pass.bound.t[0];
  const DeviceView& canvas = pass.bound.u[1];
  const auto sizes = pass.bound.Constants<SizeInfoBuffer>(0);
  const int texel_size = canvas.format->texel_size();
  const auto spread = canvas.holds_floats() ? SpreadRow<16> : SpreadRow<8>;
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      uint8_t* to = canvas.row(y, z);
      std::memset(to, 0, canvas.width * texel_size);
      const int dy = y - sizes.pad_y;
      if (dy < 0 || dy % sizes.stride_y != 0 || dy / sizes.stride_y >= in.height) continue;
      spread(in.row(dy / sizes.stride_y, z), in.width, sizes.stride_x,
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
      std::memcpy(out.row(y, z), pass.bound.t[0].row(y + sizes.pad_y, z) + sizes.pad_x * texel_size,
                  out.width * texel_size);
    }
  }
}

struct Step {
  Program program;
  const char* name;
};
constexpr Step kPreConv = {{.run = FillCanvas, .frame = {'u', 1}}, "preconv"};
constexpr Step kCut = {{.run = CutBorder, .frame = {'u', 1}}, "setvalue"};

ZEMErrorCode_ RunStep(ZEMRTResourceD3D& rt, const Step& step, Ref<ID3D11ComputeShader>& shader,
                      ID3D11Buffer* sizes, ZEMDataType_ type, ZEMTensor& from, ZEMTensor& to) {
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
  if (!shader && !CreateComputeShader(rt.device(), &step.program, sizeof(Program), shader)) {
    ZEM_LOG(kLogError, kTag, "load %s shader failed", step.name);
    return ZEM_FAILED;
  }
  return RunPass(rt.immediate_context(), shader, {static_cast<ZEMBuffD3d&>(*in).GetSRV()},
                 {{1, static_cast<ZEMBuffD3d&>(*out).GetUAV()}}, {sizes},
                 GroupsFor(to.dim(), step.program.group));
}

}  // namespace

ZEMErrorCode_ DeconvolutionOnDevice::SyncParamToDev() {
  ZEMDeconvolution::SyncParamToDev();
  return ZEM_OK;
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
  const SizeInfoBuffer sizes = {stride_w_, stride_h_, deconv_pad_w(), deconv_pad_h()};
  return RunStep(*device, kPreConv, state.preconv_shader,
                 state.size_info_buffer.Holding(device->device(), sizes), type_, *source, *canvas);
}

ZEMErrorCode_ DeconvolutionOnDevice::CutConvolutionOutput(std::shared_ptr<ZEMRTResource> rt,
                                                          std::shared_ptr<ZEMTensor> uncut,
                                                          std::shared_ptr<ZEMTensor> output) {
  const std::shared_ptr<ZEMRTResourceD3D> device = WithDevice(rt);
  if (!device) return ZEM_FAILED;
  // For some groups the inner convolution has computed on the processor.
  ZEMErrorCode_ code = uncut->GenerateData(rt, type_, true, false);
  if (code == ZEM_OK) {
    output->SetDimension(uncut->n(), uncut->w() - 2 * pad_x_, uncut->h() - 2 * pad_y_, uncut->c());
    code = output->GenerateData(rt, type_, false, false);
  }
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "gen data failed, layer name:%s ret:%d", name_.c_str(), code);
    return code;
  }
  DeviceParamDeconvolution& state = device_params_.On(*device);
  return RunStep(*device, kCut, state.cut_shader,
                 state.output_size_info.Holding(device->device(), OutputSizeInfo{pad_x_, pad_y_}),
                 type_, *uncut, *output);
}

}  // namespace zem
