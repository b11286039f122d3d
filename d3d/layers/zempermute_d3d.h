/*
 * Runs an axis permutation as one pass whose three axis numbers travel in a constant buffer; Axes
 * supplies it both at set-up, where a null result becomes ZEM_FAILED, and before each run.
 */
#pragma once

#include "d3d/layers/move_d3d.h"
#include "zem/layers/cpu/zempermute.h"

namespace zem {

extern const ShaderTable kPremuteShaderMap;

// Permute unpacks these words by position, so their order here has to match its structured
// binding.
struct PermuteWords {
  int32_t w_dim;
  int32_t h_dim;
  int32_t c_dim;
};

struct DeviceParamPermute : DeviceParam {
  ConstantBuffer matrix_buffer;
};

template <int N>
class ZEMPermuteD3D : public MoveD3D<ZEMPermute, DeviceParamPermute, N, &kPremuteShaderMap> {
 protected:
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamPermute& state) override {
    return Axes(rt.device(), state) ? ZEM_OK : ZEM_FAILED;
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamPermute& state) override {
    return pass.Run({pass.in.GetSRV()}, {{0, pass.out.GetUAV()}}, {Axes(pass.device(), state)});
  }

 private:
  ID3D11Buffer* Axes(ID3D11Device* device, DeviceParamPermute& state) const {
    return HoldingOrLogging(state.matrix_buffer, device,
                            PermuteWords{this->w_dim_, this->h_dim_, this->c_dim_},
                            kPremuteShaderMap, "zem.ZEMPermuteD3D");
  }
};

}  // namespace zem
