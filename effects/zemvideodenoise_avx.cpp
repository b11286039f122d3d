/*
 * Gives both CPU denoisers an AVX2 kernel while their planes, set-up and reset stay with the
 * parents. Each operator here only overrides CreateImpl, and each implementation only Process,
 * which returns to the parent's version when AVX2 isn't to be used.
 */
#include "zem/effects/zemvideodenoise_avx.h"

#include "effects/kernels/video_kernels.h"
#include "zem/config/instruction_sets.h"

namespace zem {

ZEMErrorCode_ ZEMVideoDenoiseImplAVX::Process(std::shared_ptr<ZEMRTResource> resource,
                                              uint8_t* frame) {
  if (!UseAvx2()) return ZEMVideoDenoiseImpl::Process(resource, frame);
  VideoDenoiseKernelAVX2(state(), frame);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMVideoDenoiseImplAVX_V2::Process(std::shared_ptr<ZEMRTResource> resource,
                                                 uint8_t* frame) {
  if (!UseAvx2()) return ZEMVideoDenoiseImpl_V2::Process(resource, frame);
  // Must come before the kernel call, so that process_noise() is read after this frame has been
  // observed. The fallback above does this itself.
  EstimateNoise(frame);
  VideoDenoiseKernelAVX2_V2(state(), process_noise(), frame);
  return ZEM_OK;
}

std::shared_ptr<ZEMVideoDenoiseImpl> ZEMVideoDenoiseOperAVX::CreateImpl() {
  return std::make_shared<ZEMVideoDenoiseImplAVX>();
}

std::shared_ptr<ZEMVideoDenoiseImpl> ZEMVideoDenoiseOperAVX_V2::CreateImpl() {
  return std::make_shared<ZEMVideoDenoiseImplAVX_V2>();
}

}  // namespace zem
