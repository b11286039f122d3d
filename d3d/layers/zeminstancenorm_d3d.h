/*
 * Declares instance normalisation for Direct3D 11 on top of the AVX layer, with the shaders, the
 * gamma and beta views and a constant buffer kept apart for each device. The template only turns N
 * into a data type, so the passes need no template of their own.
 */
#pragma once

#include "d3d/zemlayer_d3d.h"
#include "zem/layers/avx/zeminstancenorm_avx.h"

namespace zem {

struct DeviceParamInstanceNorm : DeviceParam {
  Ref<ID3D11ComputeShader> statistics_shader;
  Ref<ID3D11ComputeShader> normalise_shader;
  Ref<ID3D11ShaderResourceView> gamma_srv;
  Ref<ID3D11ShaderResourceView> beta_srv;
  ConstantBuffer eps_buffer;
};

// Two passes: the means and variances of all channels, then the output.
class InstanceNormOnDevice : public ZEMInstanceNormAVX {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ Clear() override;
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMDataType_ perfer_input_data_type() override { return type_; }

 protected:
  // Protected, because the type has to come from a subclass. It is also what
  // perfer_input_data_type answers, so N settles both.
  explicit InstanceNormOnDevice(ZEMDataType_ type) : type_(type) {}

 private:
  ZEMErrorCode_ MakeWhatIsMissing(ZEMRTResourceD3D& rt, DeviceParamInstanceNorm& state) const;
  ZEMErrorCode_ RunPasses(ZEMRTResourceD3D& rt, ZEMTensor& input, ZEMTensor& output);

  ZEMDataType_ type_;
  PerDevice<DeviceParamInstanceNorm> device_params_;
  std::shared_ptr<ZEMTensor> mean_var_;  // two columns
};

template <int N>
class ZEMInstanceNormD3D : public InstanceNormOnDevice {
 public:
  ZEMInstanceNormD3D() : InstanceNormOnDevice(DeviceDataType(N)) {}
};

}  // namespace zem
