/*
 * Batch normalization that does its scaling on the device, by giving the AVX layer a ZEMScaleD3D
 * of the same N as its inner scale.
 */
#pragma once

#include "d3d/layers/zemscale_d3d.h"
#include "zem/layers/avx/zemtorchbn_avx.h"

namespace zem {

template <int N>
class ZEMTorchBnD3D : public ZEMTorchBnAVX {
 public:
  ZEMDataType_ perfer_input_data_type() override { return DeviceDataType(N); }
  ZEMErrorCode_ CreateInnerScale() override {
    // An inner scale that exists already is kept.
    if (!scale_) scale_ = std::make_shared<ZEMScaleD3D<N>>();
    return ZEM_OK;
  }
};

using ZEMTorchBnD3DFp32 = ZEMTorchBnD3D<ZEMRUNNINGMODE_D3D_FP32>;
using ZEMTorchBnD3DFp16 = ZEMTorchBnD3D<ZEMRUNNINGMODE_D3D_FP16>;

}  // namespace zem
