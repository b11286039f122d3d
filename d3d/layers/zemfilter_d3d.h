/*
 * Keeps a filter's weights and kernel size on the device: InitDeviceParam uploads the weights, and
 * Dispatch binds them in u1 beside the output in u0.
 */
#pragma once

#include "d3d/layers/effect_d3d.h"
#include "d3d/writable_buffer.h"
#include "zem/layers/cpu/zemfilter.h"

namespace zem {

extern const ShaderTable filter_rgba_shader_info;

// The layout of the constant buffer, width first.
struct KernelSize {
  int32_t kernel_w;
  int32_t kernel_h;
};

struct DeviceParamFilter : DeviceParamEffect {
  // Fails when the taps have no weights or more than INT_MAX of them.
  ZEMErrorCode_ UploadWeights(ZEMRTResourceD3D& rt, const FilterTaps& taps, ZEMDataType_ type);
  ID3D11Buffer* SizeOfKernel(ID3D11Device* device, const FilterTaps& taps) {
    // Asked for at every dispatch, with the size the taps have then.
    return kernel_param_buffer.Holding(device, KernelSize{taps.kernel_w, taps.kernel_h});
  }

  WritableBuffer weights;
  ConstantBuffer kernel_param_buffer;
};

template <int N>
class ZEMFilterD3D
    : public ZEMEffectD3D<ZEMFilter, N, &filter_rgba_shader_info, DeviceParamFilter> {
 protected:
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamFilter& state) override {
    return state.UploadWeights(rt, this->taps(), this->kDataType);
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamFilter& state) override {
    return pass.Run({pass.in.GetSRV()}, {{0, pass.out.GetUAV()}, {1, state.weights.view()}},
                    {state.SizeOfKernel(pass.device(), this->taps())});
  }
};

}  // namespace zem
