/*
 * Declares two device forms of the convolution. ZEMConvolutionD3D picks between two compute
 * programs and accepts dense or depthwise layers, while ConvolutionTex3D keeps a Conv2D object and
 * covers more group layouts. Both check the layer with CheckConv before they calculate.
 */
#pragma once

#include "d3d/layers/device_conv.h"

namespace zem {

extern const ShaderTable convolution_shader_map_rgba;

struct DeviceParamConvolution : DeviceParamConv {
  ZEMErrorCode_ UploadNumbers(ZEMRTResourceD3D& rt, const ConvNumbers& numbers, ZEMDataType_ type);
};

// Modes 12 and 13: one group, or depthwise.
template <int N>
class ZEMConvolutionD3D : public ZEMLayerD3DWithShaderMap<ZEMConvolution, DeviceParamConvolution, N,
                                                          &convolution_shader_map_rgba> {
 protected:
  bool IsSupported(const std::shared_ptr<ZEMRTResource>&, bool,
                   const ZEMLayer::Tensors& inputs) override {
    const MatrixBuffer conv = MatrixOf(*this);
    // A matrix without outputs passes whatever the input is. Any other must be dense or depthwise
    // and match the input's channels exactly.
    return conv.outputs == 0 || (IsDenseOrDepthwise(conv) && conv.inputs == inputs[0]->c());
  }
  ZEMErrorCode_ CheckForDevice(bool shape_only, const ZEMLayer::Tensors& inputs) override {
    return CheckConv(*this, shape_only, *inputs[0], this->place_);
  }
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamConvolution& state) override {
    // Other groups have no program here and IsSupported turns them down, so nothing is uploaded
    // and that isn't an error.
    if (!IsDenseOrDepthwise(MatrixOf(*this))) return ZEM_OK;
    return state.UploadNumbers(rt, ConvNumbers(*this), this->kDataType);
  }
  Ref<ID3D11ComputeShader> LoadShader(const std::string&, ZEMRTResourceD3D& rt) override {
    const char* name = MatrixOf(*this).depthwise() ? "groupn" : "group1";
    return this->LoadShaderOf(convolution_shader_map_rgba, name, rt);
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamConvolution& state) override {
    return state.Run(pass);
  }
};

// Modes 39 and 40: also groups of whole slices.
class ConvolutionTex3D : public ZEMConvolution {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMDataType_ perfer_input_data_type() override { return type_; }

  bool IsConvLayoutSupported() const { return FitsConv2D(MatrixOf(*this)); }

 protected:
  explicit ConvolutionTex3D(ZEMDataType_ type);

 private:
  // Default parameters are passed, where ConvActivationTex3D fills in an activation.
  ZEMErrorCode_ CreateConv2D(ZEMRTResourceD3D& rt) { return conv2ds_.Create(rt, *this, {}); }

  ZEMDataType_ type_;
  Conv2DOnDevices conv2ds_;
};

// The number only selects the data type, so the work itself stays in the base class, outside the
// template.
template <int N>
class ZEMConvolutionD3DTex3D : public ConvolutionTex3D {
 public:
  ZEMConvolutionD3DTex3D() : ConvolutionTex3D(DeviceDataType(N)) {}
};

}  // namespace zem
