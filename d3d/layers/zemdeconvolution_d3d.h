#pragma once

#include "d3d/layers/device_conv.h"
#include "zem/layers/cpu/zemdeconvolution.h"

namespace zem {

struct DeviceParamDeconvolution : DeviceParam {
  ConstantBuffer size_info_buffer;
  ConstantBuffer output_size_info;
  Ref<ID3D11ComputeShader> preconv_shader;
  Ref<ID3D11ComputeShader> cut_shader;
  ConvViews parts;  // of the base's shader
};

// The twin's three steps on textures. The canvas of a stream is filled by the twin, which keeps
// what one chunk leaves for the next. Where the canvas would be mostly 0, one pass over the input
// stands for all three (deconv_parts.h).
class DeconvolutionOnDevice : public ZEMDeconvolution {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMDataType_ perfer_input_data_type() override { return type_; }

 protected:
  explicit DeconvolutionOnDevice(ZEMDataType_ type) : type_(type) {}

  ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) override;
  ZEMErrorCode_ PreConvImpl(std::shared_ptr<ZEMRTResource> rt, std::shared_ptr<ZEMTensor> source,
                            std::shared_ptr<ZEMTensor> canvas) override;
  ZEMDataType_ calc_data_type() override { return cache_on_w_ || cache_on_h_ ? ZEM_FP32 : type_; }
  ZEMErrorCode_ CutConvolutionOutput(std::shared_ptr<ZEMRTResource> rt,
                                     std::shared_ptr<ZEMTensor> uncut,
                                     std::shared_ptr<ZEMTensor> output) override;

 private:
  bool ComputesInParts() const;

  ZEMDataType_ type_;
  PerDevice<DeviceParamDeconvolution> device_params_;
};

template <int N>
class ZEMDeconvolutionD3D : public DeconvolutionOnDevice {
 public:
  ZEMDeconvolutionD3D() : DeconvolutionOnDevice(DeviceDataType(N)) {}
};

}  // namespace zem
