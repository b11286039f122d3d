#pragma once

#include "d3d/layers/lut_d3d.h"

namespace zem {

extern const ShaderTable lutu8_rgba_shader_info;

// A frame's way to a device and back. w and h are half its sides.
struct DeviceParamLutu8 : DeviceParamLut {
  void UploadTable(ID3D11Device* device, const uint32_t* table, int size);
  // Everything that comes before the dispatch. 1 or 2, and log lines, on failure.
  ZEMErrorCode_ Prepare(ZEMRTResourceD3D& rt, const ZEMBuff& frame, const Levels& levels);
  ZEMErrorCode_ Compute(ZEMRTResourceD3D& rt, const Levels& levels, ZEMBuff& frame);

 private:
  ZEMErrorCode_ generate_d3d_data(ID3D11Device* device, uint32_t w, uint32_t h);
  ZEMErrorCode_ update_input(ID3D11DeviceContext* context, const uint8_t* frame);
  ZEMErrorCode_ download_output(ID3D11DeviceContext* context, ZEMBuff& frame);

  Ref<ID3D11Texture2D> bot_texture_Y;
  Ref<ID3D11Texture2D> bot_texture_UV;
  Ref<ID3D11ShaderResourceView> srv_y;
  Ref<ID3D11ShaderResourceView> srv_uv;
  Ref<ID3D11Buffer> readback_buffer;
  Ref<ID3D11Buffer> output_buffer;
  Ref<ID3D11UnorderedAccessView> output_uav;  // made last: with it, all of them are there
};

// 18, and a log line, unless the tensor has 6 bytes for each position.
ZEMErrorCode_ CheckHoldsFrame(const ZEMTensor& tensor);

// Smoothes skin and grades the colours of an NV12 frame of 2w x 2h, which stays in the host's
// memory as a blob of raw bytes.
template <int N>
class ZEMLutU8D3D : public ZEMLutFormD3D<DeviceParamLutu8, N, &lutu8_rgba_shader_info> {
 public:
  using Tensors = ZEMLayer::Tensors;

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> resource, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override {
    ZEMErrorCode_ code = CheckHoldsFrame(*inputs[0]);
    if (code != ZEM_OK) return code;
    code = ZEMLayer::GenerateBlobData(ZEM_UINT8_RAW, resource, shape_only, inputs, outputs);
    if (code != ZEM_OK) return code;
    const std::shared_ptr<ZEMRTResourceD3D> rt = WithDevice(resource);
    DeviceParamLutu8* state = this->device_params_.Find(rt.get());
    if (!state) {
      ZEM_LOG_AT(kLogError, this->place_, "query device param failed");
      return ZEM_FAILED;
    }
    if (failure_count_ > kMostFailures) return static_cast<ZEMErrorCode_>(1);

    std::shared_ptr<ZEMBuff> in, out;
    code = shape_only ? inputs[0]->GetDataBuff(ZEM_UINT8_RAW, in)
                      : inputs[0]->GetDataBuff2Read(ZEM_UINT8_RAW, in);
    if (code != ZEM_OK) return code;
    code = state->Prepare(*rt, *in, this->levels());
    if (code != ZEM_OK) ++failure_count_;
    if (code != ZEM_OK || shape_only) return code;
    if (!state->shader) state->shader = this->LoadShader("forword", *rt);
    code = outputs[0]->GetDataBuff2Write(ZEM_UINT8_RAW, out);
    if (code == ZEM_OK) code = state->Compute(*rt, this->levels(), *out);
    if (!state->table_srv) InitDeviceParam(*rt, *state);  // its upload may have lacked memory
    return code;
  }

  // The next stream gets its own tries.
  ZEMErrorCode_ ClearCalcCache() override {
    failure_count_ = 0;
    return ZEM_OK;
  }

  ZEMDataType_ perfer_input_data_type() override { return ZEM_UINT8_RAW; }

 protected:
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamLutu8& state) override {
    state.UploadTable(rt.device(), this->table(), this->table_size_);
    return ZEM_OK;
  }
  // Forward has a way of its own.
  ZEMErrorCode_ Dispatch(const LayerPass&, DeviceParamLutu8&) override { return ZEM_OK; }

 private:
  static constexpr int kMostFailures = 10;

  int failure_count_ = 0;
};

}  // namespace zem
