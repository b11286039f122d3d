/*
 * Softmax layers that compute on the device with one object per device. The base class does the
 * work and asks the virtual perfer_input_data_type for the precision, which the template below
 * derives from N.
 */
#pragma once

#include "d3d/zd3d/SoftmaxD3D.h"
#include "d3d/zemlayer_d3d.h"
#include "zem/layers/cpu/zemsoftmax.h"

namespace zem {

// In place the processor computes.
class SoftmaxOnDevice : public ZEMSoftmax {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ SyncParamToDev() override;

 private:
  ZEMErrorCode_ CreateSoftmaxD3D(ZEMRTResourceD3D& rt);

  PerDevice<std::shared_ptr<zd3d::SoftmaxD3D>> softmaxs_;  // Clear leaves them
};

template <int N>
class ZEMSoftmaxD3DTex3D : public SoftmaxOnDevice {
 public:
  ZEMDataType_ perfer_input_data_type() override { return DeviceDataType(N); }
};

}  // namespace zem
