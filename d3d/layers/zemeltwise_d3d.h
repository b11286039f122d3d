#pragma once

#include "d3d/zemlayer_d3d.h"
#include "zem/layers/cpu/zemeltwise.h"

namespace zem {

struct DeviceParamEltwise : DeviceParam {
  ConstantBuffer size_info;
  const Program* program = nullptr;  // of `shader`: inputs of other sizes may need another
};

// Two or three inputs. Other than on the processor, three may have any sizes: one that is too small
// repeats its last column, row and slice.
class EltwiseOnDevice : public ZEMEltwise {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ Clear() override;

 private:
  ZEMErrorCode_ Dispatch(ZEMRTResourceD3D& rt, Tensors& inputs, ZEMTensor& output);

  PerDevice<DeviceParamEltwise> device_params_;
};

template <int N>
class ZEMEltwiseD3D : public EltwiseOnDevice {
 public:
  ZEMDataType_ perfer_input_data_type() override { return DeviceDataType(N); }
};

}  // namespace zem
