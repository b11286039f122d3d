/*
 * Declares the device layer for a convolution with normalisation, scale and ReLU fused in. The
 * template methods are thin: they pass the layer to free functions and to the state, which do the
 * checking, naming, uploading and running.
 */
#pragma once

#include "d3d/layers/device_conv.h"
#include "zem/layers/cpu/zemconvbnscalerelu.h"

namespace zem {

extern const ShaderTable kConvBnScaleReluShaderMapRgba;

struct DeviceParamConvBnScaleReLU : DeviceParamConv {
  ZEMErrorCode_ UploadNumbers(ZEMRTResourceD3D& rt, const ZEMConvBnScaleReLU& layer,
                              ZEMDataType_ type);
};

// Dereferences the inner convolution without a test, so it must exist; the device layer's
// IsSupported tests for it.
ZEMErrorCode_ CheckConvBnScaleReLU(const ZEMConvBnScaleReLU& layer, bool shape_only,
                                   const ZEMTensor& input);
// Empty, and a log line, for groups that have none.
std::optional<std::string> ProgramNameOf(const ZEMConvBnScaleReLU& layer);

// Bias, normalisation and scale are folded into one factor and one addend. Other groups than one
// and depthwise ones answer 18.
template <int N>
class ZEMConvBnScaleReLUD3D
    : public ZEMLayerD3DWithShaderMap<ZEMConvBnScaleReLU, DeviceParamConvBnScaleReLU, N,
                                      &kConvBnScaleReluShaderMapRgba> {
 protected:
  bool IsSupported(const std::shared_ptr<ZEMRTResource>&, bool,
                   const ZEMLayer::Tensors& inputs) override {
    // The null test has to come first, because the weights are looked up through the convolution.
    return this->conv_ && !HasSpareWeights(*this->conv_, *inputs[0]);
  }
  ZEMErrorCode_ CheckForDevice(bool shape_only, const ZEMLayer::Tensors& inputs) override {
    return CheckConvBnScaleReLU(*this, shape_only, *inputs[0]);
  }
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamConvBnScaleReLU& state) override {
    return state.UploadNumbers(rt, *this, this->kDataType);
  }
  Ref<ID3D11ComputeShader> LoadShader(const std::string&, ZEMRTResourceD3D& rt) override {
    const std::optional<std::string> name = ProgramNameOf(*this);
    // An empty name means that no program fits the groups, and a null shader is returned instead
    // of a table lookup.
    return name ? this->LoadShaderOf(kConvBnScaleReluShaderMapRgba, *name, rt) : nullptr;
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamConvBnScaleReLU& state) override {
    return state.Run(pass);
  }
};

}  // namespace zem
