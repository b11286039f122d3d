/*
 * Runs softmax through a zd3d::SoftmaxD3D object kept for each device. SyncParamToDev has to
 * create that object before Forward can compute, because Forward looks it up and fails when there
 * is none. A call for shapes only needs no such object.
 */
#include "d3d/layers/zemsoftmax_d3d.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMSoftmaxD3DTex3D";

}  // namespace

ZEMErrorCode_ SoftmaxOnDevice::SyncParamToDev() {
  const std::shared_ptr<ZEMRTResourceD3D> rt = DeviceOf(*this);
  if (!rt) return ZEM_FAILED;
  const ZEMErrorCode_ code = CreateSoftmaxD3D(*rt);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "sync param to dev failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ SoftmaxOnDevice::CreateSoftmaxD3D(ZEMRTResourceD3D& rt) {
  const zd3d::SoftmaxParams params;
  const auto made = std::make_shared<zd3d::SoftmaxD3D>();
  const uint32_t mode = perfer_input_data_type() == ZEM_D3D_FP32 ? 1 : 0;
  if (!made->Create(rt.device(), rt.immediate_context(), mode, &params)) {
    ZEM_LOG(kLogError, kTag, "[D3D] Softmax Create failed");
    return ZEM_FAILED;
  }
  // A repeated sync keeps the object that the device already has and drops the new one.
  if (!softmaxs_.Find(&rt)) softmaxs_.On(rt) = made;
  return ZEM_OK;
}

ZEMErrorCode_ SoftmaxOnDevice::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                       Tensors& inputs, Tensors& outputs) {
  const ZEMDataType_ type = perfer_input_data_type();
  if (GenerateBlobData(type, rt, shape_only, inputs, outputs) != ZEM_OK) return ZEM_FAILED;
  if (shape_only) return ZEM_OK;
  ZEMBuffD3d* in = TextureToRead(*inputs[0], type);
  // The output is asked for only when the input texture was found, so testing `out` below covers
  // both before `in` is used.
  ZEMBuffD3d* out = in ? TextureToWrite(*outputs[0], type) : nullptr;
  if (!out || !in->GetSRV() || !out->GetUAV()) return ZEM_FAILED;
  const auto failed = [](const char* why) {
    ZEM_LOG(kLogError, kTag, "[D3D] %s", why);
    return ZEM_FAILED;
  };
  // An empty map means that no sync has succeeded; the next check is for a device other than the
  // synced ones.
  if (softmaxs_.begin() == softmaxs_.end()) return failed("_softmaxs map is empty");
  const auto* softmax = softmaxs_.Find(WithDevice(rt).get());
  if (!softmax) return failed("_softmaxs map can not find the run time");
  if (!(*softmax)->Execute(in->GetSRV(), out->GetUAV(), in->n(), in->c(), in->h(), in->w())) {
    return failed("Softmax Execute failed");
  }
  return ZEM_OK;
}

}  // namespace zem
