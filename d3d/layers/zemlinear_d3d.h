/*
 * Plugs the processor's linear layer into the shared Direct3D layer template, with
 * DeviceParamLinear holding the weights and bias for a device. The overrides pass the work on to
 * it and to the layer's own checks.
 */
#pragma once

#include "d3d/zemlayer_d3d.h"
#include "zem/layers/cpu/zemlinear.h"

namespace zem {

extern const ShaderTable kLinearShaderMapRGBA;

struct DeviceParamLinear : DeviceParam {
  void UploadNumbers(ZEMRTResourceD3D& rt, ZEMLinear& layer, ZEMDataType_ type);
  ZEMErrorCode_ Run(const LayerPass& pass, bool has_bias) const;

  // Floats in every mode, which the processor's kernels read where they lie.
  Ref<ID3D11ShaderResourceView> weight_srv;
  Ref<ID3D11ShaderResourceView> bias_srv;
};

template <int N>
class ZEMLinearD3D
    : public ZEMLayerD3DWithShaderMap<ZEMLinear, DeviceParamLinear, N, &kLinearShaderMapRGBA> {
 protected:
  // Reports success even if an upload left a view empty. Run notices the lack and returns
  // ZEM_FAILED.
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamLinear& state) override {
    state.UploadNumbers(rt, *this, this->kDataType);
    return ZEM_OK;
  }
  ZEMErrorCode_ CheckForDevice(bool shape_only, const ZEMLayer::Tensors& inputs) override {
    // For shapes alone, neither the weights nor the input are looked at.
    if (shape_only) return ZEM_OK;
    const ZEMErrorCode_ code = this->CheckWeights();
    return code != ZEM_OK ? code : this->CheckInput(*inputs[0], this->log_place());
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamLinear& state) override {
    return state.Run(pass, this->has_bias_);
  }
};

}  // namespace zem
