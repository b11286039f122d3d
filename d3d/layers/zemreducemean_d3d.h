#pragma once

#include "d3d/zemlayer_d3d.h"
#include "zem/layers/avx/zemreducemean_avx.h"

namespace zem {

struct DeviceParamReduceMean : DeviceParam {};

// The device takes the means of whole planes, the processor all others.
class ReduceMeanOnDevice : public ZEMReduceMeanAVX {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ Clear() override;

 private:
  PerDevice<DeviceParamReduceMean> device_params_;
};

template <int N>
class ZEMReduceMeanD3D : public ReduceMeanOnDevice {
 public:
  ZEMDataType_ perfer_input_data_type() override { return DeviceDataType(N); }
};

}  // namespace zem
