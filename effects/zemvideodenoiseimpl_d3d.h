#pragma once

#include <array>

#include "d3d/writable_buffer.h"
#include "zem/effects/zemvideodenoiseoper.h"

// The denoiser of running mode 12, on a context with a device.
namespace zem {

// An 11 x 11 bilateral filter takes the place of the parent's smoothing. What it remembers of the
// video stays on the device; the parent's planes aren't made.
class ZEMVideoDenoiseImplD3DFp32 : public ZEMVideoDenoiseImpl {
 public:
  // 18 on a resource without a device.
  ZEMErrorCode_ Init(std::shared_ptr<ZEMRTResource> resource, int width, int height,
                     int level) override;
  // After a failure the frame is as it came.
  ZEMErrorCode_ Process(std::shared_ptr<ZEMRTResource> resource, uint8_t* frame) override;
  ZEMErrorCode_ ClearCalcCache(std::shared_ptr<ZEMRTResource> resource) override;

 private:
  std::array<WritableBuffer, 5> planes_;  // in the order of their slots
  WritableBuffer result_;
  WritableBuffer upload_;
  Ref<ID3D11Buffer> params_[2];  // for later frames, and for a video's first
  Ref<ID3D11ComputeShader> shader_;
  Extent3 groups_;
  bool first_frame_ = true;
};

class ZEMVideoDenoiseOperD3DFp32 : public ZEMVideoDenoiseOper {
 public:
  std::shared_ptr<ZEMVideoDenoiseImpl> CreateImpl() override;
};

}  // namespace zem
