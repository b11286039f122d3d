/*
 * Connects the PReLU numbers to their device pass: InitDeviceParam uploads the slopes, and the two
 * dispatches differ only in the flag that tells Run whether input and output are one texture.
 */
#pragma once

#include "d3d/uploads.h"
#include "d3d/zemlayer_d3d.h"
#include "zem/layers/cpu/zemprelu.h"

namespace zem {

extern const ShaderTable kPReLUShaderMap;

struct DeviceParamPReLU : DeviceParam {
  ZEMErrorCode_ UploadSlopes(ZEMRTResourceD3D& rt, std::span<const float> slopes,
                             ZEMDataType_ type);
  ZEMErrorCode_ Run(const LayerPass& pass, bool inplace) const;

  // UploadSlopes fills it, and Run returns ZEM_INVALID_ARGUMENT while it is null.
  Ref<ID3D11ShaderResourceView> slope_srv;
};

template <int N>
class ZEMPReLUD3D
    : public ZEMLayerD3DWithShaderMap<ZEMPReLU, DeviceParamPReLU, N, &kPReLUShaderMap> {
 protected:
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamPReLU& state) override {
    return state.UploadSlopes(rt, slopes(), this->kDataType);
  }
  // Without any slopes the pass itself answers, with 2.
  ZEMErrorCode_ CheckForDevice(bool shape_only, const ZEMLayer::Tensors& inputs) override {
    return shape_only || slopes().empty() ? ZEM_OK : this->CheckAndLog(*inputs[0]);
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamPReLU& state) override {
    return state.Run(pass, false);
  }
  ZEMErrorCode_ DispatchInplace(const LayerPass& pass, DeviceParamPReLU& state) override {
    return state.Run(pass, true);
  }

 private:
  std::span<const float> slopes() const { return Numbers(this->slope_data_, this->num_slope_); }
};

}  // namespace zem
