/*
 * Picks the bounded or the unbounded program when the shader is loaded and binds both tensors as
 * unordered access views, since the programs read their input from u0.
 */
#pragma once

#include "d3d/zemlayer_d3d.h"
#include "zem/layers/avx/zemrelu_avx.h"

namespace zem {

extern const ShaderTable relu_rgba_shader_map;

struct DeviceParamReLU : DeviceParam {
  ConstantBuffer param_buffer;
};

template <int N>
class ZEMReLUD3D
    : public ZEMLayerD3DWithShaderMap<ZEMReLUAVX, DeviceParamReLU, N, &relu_rgba_shader_map> {
 public:
  bool support_inplace() override { return false; }

 protected:
  Ref<ID3D11ComputeShader> LoadShader(const std::string& name, ZEMRTResourceD3D& rt) override {
    // Any name but "forword" counts as the in-place one.
    const char* bounded = name == "forword" ? "relux_rgba" : "relux_rgba_inplace";
    return this->LoadShaderOf(relu_rgba_shader_map, this->is_bounded() ? bounded : name, rt);
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamReLU& state) override {
    // slope_ goes up as a single float, which the bounded programs take as their upper limit.
    return pass.Run({}, {{0, pass.in.GetUAV()}, {1, pass.out.GetUAV()}},
                    {state.param_buffer.Holding(pass.device(), this->slope_)});
  }
  ZEMErrorCode_ DispatchInplace(const LayerPass& pass, DeviceParamReLU& state) override {
    return pass.Run({}, {{0, pass.out.GetUAV()}},
                    {state.param_buffer.Holding(pass.device(), this->slope_)});
  }
};

}  // namespace zem
