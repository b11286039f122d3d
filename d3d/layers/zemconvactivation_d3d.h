#pragma once

#include "d3d/layers/device_conv.h"
#include "zem/layers/cpu/zemconvactivation.h"
#include "zem/layers/cpu/zemrelu.h"

namespace zem {

extern const ShaderTable kConvActivationShaderMapRgba;

struct DeviceParamConvActivation : DeviceParamConv {
  ZEMErrorCode_ UploadNumbers(ZEMRTResourceD3D& rt, const ZEMConvActivation& layer,
                              ZEMDataType_ type);
};

ZEMErrorCode_ CheckConvActivation(const ZEMConvActivation& layer, bool shape_only,
                                  const ZEMTensor& input);
// Empty, and a log line, for groups that have none.
std::optional<std::string> ProgramNameOf(const ZEMConvActivation& layer);

// Modes 12 and 13: "Clip" and "PReLU", behind one group or a depthwise layer. Others answer 18.
template <int N>
class ZEMConvActivationD3D
    : public ZEMLayerD3DWithShaderMap<ZEMConvActivation, DeviceParamConvActivation, N,
                                      &kConvActivationShaderMapRgba> {
 protected:
  bool IsSupported(const std::shared_ptr<ZEMRTResource>&, bool,
                   const ZEMLayer::Tensors& inputs) override {
    if (!this->clip_ && !this->prelu_) return true;  // the twin would leave the activation out
    return !HasSpareWeights(*this->conv_, *inputs[0]);
  }
  ZEMErrorCode_ CheckForDevice(bool shape_only, const ZEMLayer::Tensors& inputs) override {
    return CheckConvActivation(*this, shape_only, *inputs[0]);
  }
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamConvActivation& state) override {
    return state.UploadNumbers(rt, *this, this->kDataType);
  }
  Ref<ID3D11ComputeShader> LoadShader(const std::string&, ZEMRTResourceD3D& rt) override {
    const std::optional<std::string> name = ProgramNameOf(*this);
    return name ? this->LoadShaderOf(kConvActivationShaderMapRgba, *name, rt) : nullptr;
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamConvActivation& state) override {
    return state.Run(pass);
  }
};

// Modes 39 and 40: also "ReLU" and "ReLU6", behind any groups.
class ConvActivationTex3D : public ZEMConvActivation {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource>, bool, Tensors&) override {
    return ZEM_NOT_SUPPORTED;
  }
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMDataType_ perfer_input_data_type() override { return type_; }

  bool IsConvLayoutSupported() const { return conv_ && FitsConv2D(MatrixOf(*conv_)); }

 protected:
  explicit ConvActivationTex3D(ZEMDataType_ type);

 private:
  // Empty, and a log line, for an unknown type.
  std::optional<zd3d::Conv2DParams> Activation() const;
  ZEMErrorCode_ CreateConv2D(ZEMRTResourceD3D& rt);
  ZEMErrorCode_ ForwardOnProcessor(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only,
                                   Tensors& inputs, Tensors& outputs);

  ZEMDataType_ type_;
  Conv2DOnDevices conv2ds_;
  ZEMReLU relu_;  // for the two types that the twin doesn't know
};

template <int N>
class ZEMConvActivationD3DTex3D : public ConvActivationTex3D {
 public:
  ZEMConvActivationD3DTex3D() : ConvActivationTex3D(DeviceDataType(N)) {}
};

}  // namespace zem
