#pragma once

#include <concepts>
#include <source_location>

#include "d3d/per_device.h"
#include "d3d/shader_table.h"
#include "d3d/zembuff_d3d.h"
#include "d3d/zemfunction_d3d.h"
#include "zem/layers/cpu/zemplanar.h"
#include "zem/layers/cpu/zemsameshape.h"

// The bases of layers on the device; docs/device.md says how one is written.
namespace zem {

// That of the textures in a running mode.
constexpr ZEMDataType_ DeviceDataType(int mode) {
  const bool halves = mode == ZEMRUNNINGMODE_D3D_FP16 || mode == ZEMRUNNINGMODE_D3D_TEX3D_FP16;
  return halves ? ZEM_D3D_FP16 : ZEM_D3D_FP32;
}

// What a layer keeps on one device. Its own state derives from this and owns whatever it holds.
struct DeviceParam {
  Ref<ID3D11ComputeShader> shader;
  Ref<ID3D11ComputeShader> shader_inplace;
};

// Sizes as programs get them.
struct SizeInfo {
  int32_t width;
  int32_t height;
  int32_t channel;
};
inline SizeInfo SizeOf(const ZEMBuff& buff) { return {buff.w(), buff.h(), buff.c()}; }

// A prepared tensor's texture. Null, and a log line, when it has none of that type.
ZEMBuffD3d* TextureToRead(ZEMTensor& tensor, ZEMDataType_ type);
ZEMBuffD3d* TextureToWrite(ZEMTensor& tensor, ZEMDataType_ type);

// One pass of a layer. In place, the inputs are the outputs and `in` is `out`.
struct LayerPass {
  const std::shared_ptr<ZEMRTResourceD3D>& rt;
  ID3D11ComputeShader* shader;
  ZEMLayer::Tensors& inputs;
  ZEMBuffD3d& in;  // of the first input
  ZEMBuffD3d& out;

  ID3D11Device* device() const { return rt->device(); }
  // Of any input; null on failure, which Run answers with 18.
  ID3D11ShaderResourceView* InputSRV(size_t index) const;
  // RunPass with the layer's program, and by default with the groups that cover `out`.
  ZEMErrorCode_ Run(std::initializer_list<ID3D11ShaderResourceView*> reads,
                    std::initializer_list<WriteSlot> writes,
                    std::initializer_list<ID3D11Buffer*> constants = {}) const;
  ZEMErrorCode_ Run(std::initializer_list<ID3D11ShaderResourceView*> reads,
                    std::initializer_list<WriteSlot> writes,
                    std::initializer_list<ID3D11Buffer*> constants, Extent3 groups) const;
};

// The part of a device layer that is the same for every twin and every mode.
class DeviceLayer {
 protected:
  // Log lines bear the name of the file that `where` lies in.
  explicit DeviceLayer(std::source_location where) : place_("ZEMLayerD3D", where) {}
  ~DeviceLayer() = default;

  // False sends the pass to the twin.
  virtual bool IsSupported(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only,
                           const ZEMLayer::Tensors& inputs);
  // Null on failure.
  virtual Ref<ID3D11ComputeShader> LoadShader(const std::string& name, ZEMRTResourceD3D& rt);
  const ShaderLoader* GetShaderLoader() const { return &shader_loader_; }
  Ref<ID3D11ComputeShader> LoadShaderOf(const ShaderTable& table, const std::string& name,
                                        ZEMRTResourceD3D& rt) const;

  // Finds the state, the program and the textures of prepared tensors, and dispatches.
  ZEMErrorCode_ RunOnDevice(const std::shared_ptr<ZEMRTResource>& resource, ZEMDataType_ type,
                            bool inplace, ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs);

  const LogPlace place_;

 private:
  virtual DeviceParam* FindState(const ZEMRTResourceD3D* rt) = 0;
  virtual ZEMErrorCode_ DispatchWith(DeviceParam& state, const LayerPass& pass, bool inplace) = 0;

  ShaderLoader shader_loader_;
};

// A layer of running mode N. Its twin, a layer of the processor, brings parameters, weights, sizes
// and checks, and computes what the device doesn't support.
template <class Twin, std::derived_from<DeviceParam> DeviceParamT, int N>
class ZEMLayerD3DRaw : public Twin, protected DeviceLayer {
 public:
  using Tensors = ZEMLayer::Tensors;
  static constexpr ZEMDataType_ kDataType = DeviceDataType(N);

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override {
    if (!IsSupported(rt, shape_only, inputs)) return Twin::Forward(rt, shape_only, inputs, outputs);
    const ZEMErrorCode_ code = CheckForDevice(shape_only, inputs);
    if (code != ZEM_OK) return code;
    const ZEMDataType_ type = this->perfer_input_data_type();
    ZEMLayer& layer = *this;
    if (layer.GenerateBlobData(type, rt, shape_only, inputs, outputs) != ZEM_OK) return ZEM_FAILED;
    return shape_only ? ZEM_OK : RunOnDevice(rt, type, false, inputs, outputs);
  }

  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               Tensors& tensors) override {
    if (!IsSupported(rt, shape_only, tensors)) return Twin::ForwardInplace(rt, shape_only, tensors);
    const ZEMErrorCode_ code = CheckForDevice(shape_only, tensors);
    if (code != ZEM_OK) return code;
    const ZEMDataType_ type = this->perfer_input_data_type();
    std::shared_ptr<ZEMBuff> buff;
    if (this->GenerateOutputBlobDataForSameShapeInplaceMode(rt, shape_only, type, tensors, buff) !=
        ZEM_OK) {
      ZEM_LOG_AT(kLogError, place_, "GenerateOutputBlobDataForSameShapeInplaceMode failed");
      return ZEM_FAILED;
    }
    return shape_only ? ZEM_OK : RunOnDevice(rt, type, true, tensors, tensors);
  }

  // What fails here shows in the passes, so that a net without weights can still be asked for its
  // sizes.
  ZEMErrorCode_ SyncParamToDev() override {
    Twin::SyncParamToDev();
    if (!this->net()) return ZEM_FAILED;
    if (const auto rt = DeviceOf(*this)) InitDeviceParam(*rt, device_params_.On(*rt));
    return ZEM_OK;
  }

  ZEMErrorCode_ Clear() override {
    device_params_.Clear();
    Twin::Clear();
    return ZEM_OK;
  }

  ZEMDataType_ perfer_input_data_type() override { return kDataType; }

 protected:
  explicit ZEMLayerD3DRaw(std::source_location where = std::source_location::current())
      : DeviceLayer(where) {}

  // Uploads weights, also into a state that has some. They may be missing or too few.
  virtual ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D&, DeviceParamT&) { return ZEM_OK; }
  // Asked before anything is written: the twin's check, where it has a base that knows one.
  virtual ZEMErrorCode_ CheckForDevice(bool shape_only, const Tensors& inputs) {
    if constexpr (std::derived_from<Twin, ZEMSameShapeLayer>) {
      if (!shape_only) return this->CheckAndLog(*inputs[0]);
    } else if constexpr (std::derived_from<Twin, ZEMPlanarLayer>) {
      if (!shape_only || this->checks_in_shape_pass()) return this->CheckInputs(inputs);
    }
    return ZEM_OK;
  }
  virtual ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamT& state) = 0;
  virtual ZEMErrorCode_ DispatchInplace(const LayerPass&, DeviceParamT&) { return ZEM_OK; }

  PerDevice<DeviceParamT> device_params_;

 private:
  DeviceParam* FindState(const ZEMRTResourceD3D* rt) final { return device_params_.Find(rt); }
  ZEMErrorCode_ DispatchWith(DeviceParam& state, const LayerPass& pass, bool inplace) final {
    auto& own = static_cast<DeviceParamT&>(state);
    const ZEMErrorCode_ code = inplace ? DispatchInplace(pass, own) : Dispatch(pass, own);
    if (code != ZEM_OK) InitDeviceParam(*pass.rt, own);  // an upload may have lacked memory
    return code;
  }
};

// One whose programs stand in a table.
template <class Twin, class DeviceParamT, int N, const ShaderTable* kShaders>
class ZEMLayerD3DWithShaderMap : public ZEMLayerD3DRaw<Twin, DeviceParamT, N> {
 protected:
  ZEMLayerD3DWithShaderMap() : ZEMLayerD3DRaw<Twin, DeviceParamT, N>(kShaders->where) {}

  Ref<ID3D11ComputeShader> LoadShader(const std::string& name, ZEMRTResourceD3D& rt) override {
    return this->LoadShaderOf(*kShaders, name, rt);
  }
};

}  // namespace zem
