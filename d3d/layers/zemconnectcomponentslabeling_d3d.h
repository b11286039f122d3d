/*
 * Declares the device layer that labels connected regions. Its state owns the integer buffer of
 * parents, which Label fits to the input before each pass and binds beside the output.
 */
#pragma once

#include "d3d/writable_buffer.h"
#include "d3d/zemlayer_d3d.h"
#include "zem/layers/cpu/zemconnectcomponentslabeling.h"

namespace zem {

extern const ShaderTable connectcomponentslabeling_shader_map_rgba;

struct DeviceParamConnectComponentsLabeling : DeviceParam {
  ZEMErrorCode_ Label(const LayerPass& pass);

  WritableBuffer labels;
};

// Labels channel 0, whose foreground is what lies above 0. Further channels become 0.
template <int N>
class ZEMConnectComponentsLabelingD3D
    : public ZEMLayerD3DWithShaderMap<ZEMConnectComponentsLabeling,
                                      DeviceParamConnectComponentsLabeling, N,
                                      &connectcomponentslabeling_shader_map_rgba> {
 protected:
  using Tensors = ZEMLayer::Tensors;

  // Halves would give several regions the same label.
  bool IsSupported(const std::shared_ptr<ZEMRTResource>&, bool, const Tensors& inputs) override {
    // The highest possible label is h * w, and half floats hold every whole number up to 2048 but
    // not 2049. An image of 32 x 64 therefore passes, while one of 64 x 64 is refused; other data
    // types have no such limit here.
    constexpr int kLargestExactHalf = 2048;
    const ZEMBlobDimension_ dim = inputs[0]->dim();
    return this->kDataType != ZEM_D3D_FP16 || int64_t{dim.h} * dim.w <= kLargestExactHalf;
  }
  bool only_above_zero() const override { return true; }
  ZEMErrorCode_ CheckForDevice(bool, const Tensors&) override { return ZEM_OK; }
  ZEMErrorCode_ Dispatch(const LayerPass& pass,
                         DeviceParamConnectComponentsLabeling& state) override {
    return state.Label(pass);
  }
};

}  // namespace zem
