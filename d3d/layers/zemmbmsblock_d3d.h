#pragma once

#include "d3d/layers/device_conv.h"
#include "zem/layers/cpu/zemmbmsblock.h"

namespace zem {

extern const ShaderTable mbmsblock_shader_map;

struct DeviceParamMBMSBlock : DeviceParam {
  void UploadNumbers(ZEMRTResourceD3D& rt, const ZEMMBMSBlock& block, ZEMDataType_ type);
  ZEMErrorCode_ Run(const LayerPass& pass) const;

  ConvViews branches[2];
};

// Whether the branches are depthwise 3x3 and 5x5 that keep the size of so many channels.
bool IsUsualMBMSBlock(const ZEMMBMSBlock& block, int channels);
ZEMErrorCode_ CheckMBMSBlock(const ZEMMBMSBlock& block, const ZEMTensor& input);

// The whole block is one pass; its inner layers only hold the numbers.
template <int N>
class ZEMMBMSBlockD3D
    : public ZEMLayerD3DWithShaderMap<ZEMMBMSBlock, DeviceParamMBMSBlock, N, &mbmsblock_shader_map> {
 protected:
  bool IsSupported(const std::shared_ptr<ZEMRTResource>&, bool,
                   const ZEMLayer::Tensors& inputs) override {
    return IsUsualMBMSBlock(*this, inputs[0]->c());
  }
  ZEMErrorCode_ CheckForDevice(bool shape_only, const ZEMLayer::Tensors& inputs) override {
    return shape_only ? ZEM_OK : CheckMBMSBlock(*this, *inputs[0]);
  }
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamMBMSBlock& state) override {
    state.UploadNumbers(rt, *this, this->kDataType);
    return ZEM_OK;
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamMBMSBlock& state) override {
    return state.Run(pass);
  }
};

}  // namespace zem
