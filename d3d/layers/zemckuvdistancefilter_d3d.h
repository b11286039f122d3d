/*
 * Declares the device layer that joins the chroma distance and the filter behind it. The output
 * size and the weights come from the inner filter layer, the key from the inner distance layer,
 * and Dispatch hands both to the FilterDistances program.
 */
#pragma once

#include "d3d/layers/zemfilter_d3d.h"
#include "zem/layers/cpu/zemckuvdistancefilter.h"

namespace zem {

extern const ShaderTable ckuvdistancefilter_rgba_shader_info;

// Both steps in one pass. The twin's inner layers only hold the settings and the weights.
template <int N>
class ZEMCKUVDistanceFilterD3D
    : public ZEMLayerD3DWithShaderMap<ZEMCKUVDistanceFilter, DeviceParamFilter, N,
                                      &ckuvdistancefilter_rgba_shader_info> {
 public:
  using Tensors = ZEMLayer::Tensors;

  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override {
    // A failed check is returned before filter() is dereferenced. The joined layer has the
    // filter's output size, since the distance step only feeds it.
    const ZEMErrorCode_ code = this->CheckMade();
    return code == ZEM_OK ? this->filter()->GetOutputblobDimension(index, dim, inputs) : code;
  }
  // There is no tensor between the steps.
  ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs,
                                           Tensors& outputs, bool inplace,
                                           ZEMCalcResourceRequirement& requirement) override {
    return ZEMLayer::GetCalcResourceRequirement(rt, inputs, outputs, inplace, requirement);
  }

 protected:
  ZEMErrorCode_ InitDeviceParam(ZEMRTResourceD3D& rt, DeviceParamFilter& state) override {
    if (!this->filter()) return ZEM_FAILED;
    return state.UploadWeights(rt, this->filter()->taps(), this->kDataType);
  }
  // The program reads three colour channels, so an input with one or two is refused; with four,
  // the last is not read.
  ZEMErrorCode_ CheckForDevice(bool, const Tensors& inputs) override {
    const int channels = inputs[0]->dim().c;
    if (channels >= 3) return this->CheckMade();
    ZEM_LOG_AT(kLogError, this->place_, "input must has 3 channel get %d", channels);
    return ZEM_NOT_SUPPORTED;
  }
  ZEMErrorCode_ Dispatch(const LayerPass& pass, DeviceParamFilter& state) override {
    // The order of the constants is fixed: the kernel size goes to slot 0 and the key to slot 1,
    // where FilterDistances looks for it. The weights sit at u1, beside the output at u0.
    return pass.Run({pass.in.GetSRV()}, {{0, pass.out.GetUAV()}, {1, state.weights.view()}},
                    {state.SizeOfKernel(pass.device(), this->filter()->taps()),
                     state.param_buffer.Holding(pass.device(), this->ckuvdistance()->key())});
  }
  ZEMErrorCode_ DispatchInplace(const LayerPass&, DeviceParamFilter&) override {
    return ZEM_NOT_SUPPORTED;
  }
};

}  // namespace zem
