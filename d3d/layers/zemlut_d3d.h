#pragma once

#include "d3d/layers/lut_d3d.h"

namespace zem {

extern const ShaderTable lut_rgba_shader_info;

// A failure leaves the view empty.
void UploadColourTable(ZEMRTResourceD3D& rt, const uint32_t* table, int size,
                       Ref<ID3D11ShaderResourceView>& view);

// Smoothes skin and grades the colours of a picture in a texture of bytes.
template <int N>
class ZEMLutD3D : public ZEMLutFormD3D<DeviceParamLut, N, &lut_rgba_shader_info> {
 public:
  ZEMDataType_ perfer_input_data_type() override { return ZEM_D3D_UINT8; }

 protected:
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamLut& state) override {
    UploadColourTable(rt, this->table(), this->table_size_, state.table_srv);
    return ZEM_OK;
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamLut& state) override {
    return pass.Run({pass.in.GetSRV(), state.table_srv}, {{1, pass.out.GetUAV()}},
                    {state.matrix_buffer.Holding(pass.device(), this->levels())});
  }
};

}  // namespace zem
