#pragma once

#include "d3d/layers/effect_d3d.h"
#include "d3d/writable_buffer.h"
#include "zem/layers/cpu/zemframesmooth.h"

namespace zem {

extern const ShaderTable framesmooth_rgba_shader_info;

// The stream that a device has seen.
struct DeviceParamFrameSmooth : DeviceParam {
  // A frame of another size begins a new stream. One that fails doesn't count.
  ZEMErrorCode_ AddFrame(const LayerPass& pass, int frame_len);

  WritableBuffer store_frames;  // frame_len slots of h * w values
  WritableBuffer param_info;    // how many frames count, then their slots, the newest first
  std::vector<int32_t> param_list;
  int w = 0;
  int h = 0;
  int frame_index = 0;  // the slot of the newest frame
  int frame_count = 0;
};

template <int N>
class ZEMFrameSmoothD3D : public ZEMEffectD3D<ZEMFrameSmooth, N, &framesmooth_rgba_shader_info,
                                              DeviceParamFrameSmooth> {
 public:
  ZEMErrorCode_ ClearCalcCache() override {
    for (auto& [device, state] : this->device_params_) state.frame_count = 0;
    return ZEM_OK;
  }

 protected:
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamFrameSmooth& state) override {
    return state.AddFrame(pass, this->get_frame_len());
  }
};

}  // namespace zem
