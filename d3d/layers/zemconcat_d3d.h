/*
 * Declares the device layer for joining channels. IsSupported notes how many inputs the pass has,
 * and LoadShader builds the program's name from that number, so IsSupported has to run first.
 */
#pragma once

#include "d3d/layers/move_d3d.h"
#include "zem/layers/cpu/zemconcat.h"

namespace zem {

extern const ShaderTable kConcatRGBAShader;

struct DeviceParamConcat : DeviceParam {
  ZEMErrorCode_ Run(const LayerPass& pass);

  ConstantBuffer channel_buffer;
};

template <int N>
class ZEMConcatD3D : public MoveD3D<ZEMConcat, DeviceParamConcat, N, &kConcatRGBAShader> {
 protected:
  bool IsSupported(const std::shared_ptr<ZEMRTResource>&, bool,
                   const ZEMLayer::Tensors& inputs) override {
    input_cnt_ = inputs.size();
    // Only the channel axis is joined here, and the shader table has programs for two to four
    // inputs only.
    return this->concat_mode_ != 1 && this->axis_ == 1 && input_cnt_ >= 2 && input_cnt_ <= 4;
  }
  Ref<ID3D11ComputeShader> LoadShader(const std::string&, ZEMRTResourceD3D& rt) override {
    return this->LoadShaderOf(kConcatRGBAShader, 'c' + std::to_string(input_cnt_), rt);
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamConcat& state) override {
    return state.Run(pass);
  }

 private:
  size_t input_cnt_ = 0;  // of the pass: a layer inside another has no blob names to count
};

}  // namespace zem
