/*
 * Denoises on a Direct3D 11 device with one compute shader pass per frame. Init makes the buffers,
 * two sets of constants and the shader; Process uploads the frame, runs the pass and copies the
 * result back over it. The history lives in planes_, and first_frame_ tells the shader when to
 * disregard it.
 */
#include "effects/zemvideodenoiseimpl_d3d.h"

#include "d3d/shader_table.h"
#include "d3d/zemrtresource_d3d.h"
#include "effects/kernels/denoise_program.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEM";

}  // namespace

ZEMErrorCode_ ZEMVideoDenoiseImplD3DFp32::Init(std::shared_ptr<ZEMRTResource> resource, int width,
                                               int height, int) {
  const std::shared_ptr<ZEMRTResourceD3D> rt = WithDevice(resource);
  groups_ = GroupsFor({1, 1, height, width}, g_denoise_program.group);
  // The null test must come before rt is used below. The group counts are checked here, so an
  // oversized frame fails at the start and not with each pass.
  if (!rt || std::max(groups_.x, groups_.y) > kMostGroups) return ZEM_FAILED;
  ID3D11Device* device = rt->device();
  const int64_t pixels = int64_t{width} * height;
  for (WritableBuffer& plane : planes_) {
    if (!plane.Fit(device, pixels, ZEM_D3D_FP32, kTag)) return ZEM_FAILED;
  }
  for (WritableBuffer* frame : {&result_, &upload_}) {
    if (!frame->Fit(device, pixels, ZEM_UINT8_IMAGE, kTag)) return ZEM_FAILED;
  }
  // Both sets of constants are made in advance, indexed by first: params_[1] serves a video's
  // first frame and params_[0] the later ones. Process then only picks one.
  for (const int first : {0, 1}) {
    const DenoiseParams params = {width, height, first};
    if (!CreateConstantBuffer(device, &params, sizeof(params), params_[first])) {
      ZEM_LOG(kLogError, kTag, "create CreateConstantBuffer failed1:%dx%dx%d", 4, 1, 1);
      return ZEM_FAILED;
    }
  }
  // A failure shows with every frame.
  shader_ = ShaderLoader().LoadShaderFromInfo(*rt, g_denoise_program);
  first_frame_ = true;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMVideoDenoiseImplD3DFp32::Process(std::shared_ptr<ZEMRTResource> resource,
                                                  uint8_t* frame) {
  if (!shader_) {
    ZEM_LOG(kLogError, "zem.ZEMVideoDenoiseImplD3DFp32", "LoadShader failed:type:%d ",
            ZEM_D3D_FP32);
    return ZEM_FAILED;
  }
  const std::shared_ptr<ZEMRTResourceD3D> rt = WithDevice(resource);
  if (!rt) return ZEM_FAILED;
  ID3D11DeviceContext* context = rt->immediate_context();
  // Copies as many bytes as the buffer holds, one for each pixel, so frame must have at least
  // width x height.
  context->UpdateSubresource(upload_.buffer(), frame);
  // The slot number is also the index into planes_, so the five plane slots must be 0 to 4.
  const auto plane = [&](int slot) { return WriteSlot{slot, planes_[slot].view()}; };
  const ZEMErrorCode_ code =
      RunPass(context, shader_, {},
              {plane(kBlurredSlot), plane(kAgeSlot), plane(kGainSlot), plane(kEstimateSlot),
               plane(kVarianceSlot), WriteSlot{kResultSlot, result_.view()},
               WriteSlot{kUploadSlot, upload_.view()}},
              {params_[first_frame_]}, groups_);
  if (code != ZEM_OK) return code;
  // Cleared only after a pass that worked. If the first one fails, the next frame is still treated
  // as the first.
  first_frame_ = false;
  const int pixels = result_.view()->view.width;
  // The result overwrites the caller's frame, and only its width x height bytes.
  return DownloadD3dBuffer(rt->device(), context, result_.buffer(), frame, pixels) ? ZEM_OK
                                                                                   : ZEM_FAILED;
}

ZEMErrorCode_ ZEMVideoDenoiseImplD3DFp32::ClearCalcCache(std::shared_ptr<ZEMRTResource>) {
  // The flag is enough: the planes needn't be cleared, and the parent's reset would allocate
  // planes that this class doesn't use.
  first_frame_ = true;
  return ZEM_OK;
}

std::shared_ptr<ZEMVideoDenoiseImpl> ZEMVideoDenoiseOperD3DFp32::CreateImpl() {
  return std::make_shared<ZEMVideoDenoiseImplD3DFp32>();
}

}  // namespace zem
