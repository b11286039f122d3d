/*
 * Leaves Forward to ZEMPoolingAVX and overrides its global and common pooling with device passes.
 * Both go through PoolWith, which checks the input, makes the textures, loads the shader if the
 * device has none yet and runs the pass. Dispatch is left empty because PoolWith calls
 * DeviceParamPooling::Run itself.
 */
#pragma once

#include "d3d/layers/own_pass.h"
#include "zem/layers/avx/zempooling_avx.h"

namespace zem {

extern const ShaderTable kPoolingShaderMapRGBA;

struct PoolingWords {
  struct Axis {
    int32_t kernel;
    int32_t stride;
    int32_t pad;      // before the input
    int32_t repeats;  // behind it windows find its last row or column, and no border
  };

  int32_t average;
  Axis down;
  Axis across;
};

struct DeviceParamPooling : DeviceParam {
  ZEMErrorCode_ Run(ZEMRTResourceD3D& rt, ZEMDataType_ type, ZEMTensor& input, ZEMTensor& output,
                    const PoolingWords& words, const LogPlace& place);

  ConstantBuffer size_info;
};

template <int N>
class ZEMPoolingD3D : public ZEMLayerD3DWithShaderMap<ZEMPoolingAVX, DeviceParamPooling, N,
                                                      &kPoolingShaderMapRGBA> {
 public:
  using Tensors = ZEMLayer::Tensors;

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override {
    return ZEMPoolingAVX::Forward(rt, shape_only, inputs, outputs);
  }
  ZEMErrorCode_ PoolingGlobal(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                              Tensors& outputs) override {
    return PoolWith("gbpool", rt, shape_only, inputs, outputs);
  }
  ZEMErrorCode_ PoolingCommon(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                              Tensors& outputs) override {
    return PoolWith("forword", rt, shape_only, inputs, outputs);
  }

 protected:
  LogPlace log_place() const override { return {"zem.ZEMPoolingD3D", kPoolingShaderMapRGBA.where}; }
  ZEMErrorCode_ Dispatch(const LayerPass&, DeviceParamPooling&) override { return ZEM_OK; }

 private:
  ZEMErrorCode_ PoolWith(const char* entry, const std::shared_ptr<ZEMRTResource>& rt,
                         bool shape_only, Tensors& inputs, Tensors& outputs) {
    ZEMErrorCode_ code = shape_only ? ZEM_OK : this->CheckInput(inputs[0]->dim());
    if (code == ZEM_OK)
      code = GenerateTextures(*this, rt, shape_only, inputs, outputs, log_place());
    // A call for shapes ends here, before it needs a shader or views.
    if (code != ZEM_OK || shape_only) return code;
    const std::shared_ptr<ZEMRTResourceD3D> device = WithDevice(rt);
    if (!device) return ZEM_FAILED;
    DeviceParamPooling& state = this->device_params_.On(*device);
    // The entry counts only while the device has no shader, so one layer has to stay with one kind
    // of pooling per device.
    if (!state.shader) state.shader = this->LoadShader(entry, *device);
    if (!state.shader) {
      ZEM_LOG_AT(kLogError, this->place_, "load shader failed");
      return ZEM_FAILED;
    }
    // An end pad of 0 turns repeats on: averages then count the last row or column again for
    // places behind the input, which otherwise count as zeros.
    const PoolingWords words = {
        this->pooling_type_ == ZEMPooling::kAverage,
        {this->kernel_h_, this->stride_h_, this->pad_h_begin_, this->pad_h_end_ == 0},
        {this->kernel_w_, this->stride_w_, this->pad_w_begin_, this->pad_w_end_ == 0}};
    return state.Run(*device, this->kDataType, *inputs[0], *outputs[0], words, log_place());
  }
};

}  // namespace zem
