/*
 * Takes the mean over height and width together on the device and leaves means over one or neither
 * of them to ZEMReduceMeanAVX. Forward makes the textures first, then the shader for this device,
 * then the views, and a failing step ends it with an error before the pass runs. The shader stays
 * in device_params_ until Clear.
 */
#include "d3d/layers/zemreducemean_d3d.h"

#include "d3d/layers/own_pass.h"
#include "d3d/layers/slice_mean.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMReduceMeanD3D";

constexpr Program kMean = {.group = {32, 1, 1},
                           .run = MeanOfSlices,
                           .frame = {'u', 1},
                           .deal = Program::kSlices,
                           .work = WorkOfInput};

}  // namespace

ZEMErrorCode_ ReduceMeanOnDevice::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                          Tensors& inputs, Tensors& outputs) {
  if (!over_height_ || !over_width_) {
    return ZEMReduceMeanAVX::Forward(rt, shape_only, inputs, outputs);
  }
  ZEMErrorCode_ code = GenerateTextures(*this, rt, shape_only, inputs, outputs, kTag);
  if (code != ZEM_OK) return code;
  const std::shared_ptr<ZEMRTResourceD3D> device = WithDevice(rt);
  if (!device) return ZEM_FAILED;
  Ref<ID3D11ComputeShader>& shader = device_params_.On(*device).shader;
  // CreateComputeShader gets the bytes of kMean itself as the code, and the result is kept for
  // later calls.
  if (!shader && !CreateComputeShader(device->device(), &kMean, sizeof(kMean), shader)) {
    ZEM_LOG(kLogError, kTag, "load mean shader failed");
    return ZEM_FAILED;
  }
  // A call for shapes returns only now, so it already reports a shader that can't be made.
  if (shape_only) return ZEM_OK;
  ID3D11ShaderResourceView* in = nullptr;
  ID3D11UnorderedAccessView* out = nullptr;
  code = ViewToRead(*inputs[0], perfer_input_data_type(), in, kTag);
  if (code == ZEM_OK) code = ViewToWrite(*outputs[0], perfer_input_data_type(), out, kTag);
  if (code != ZEM_OK) return code;
  return RunPass(device->immediate_context(), shader, {in}, {{1, out}}, {},
                 GroupsFor(outputs[0]->dim(), kMean.group));
}

ZEMErrorCode_ ReduceMeanOnDevice::Clear() {
  device_params_.Clear();
  return ZEM_OK;
}

}  // namespace zem
