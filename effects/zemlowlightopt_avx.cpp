/*
 * Swaps the AVX2 kernel into the low-light operator, falling back to the parent's Process when
 * AVX2 isn't to be used.
 */
#include "zem/effects/zemlowlightopt_avx.h"

#include "effects/kernels/video_kernels.h"
#include "zem/config/instruction_sets.h"

namespace zem {

ZEMErrorCode_ ZEMLowLightImplAVX::Process(std::shared_ptr<ZEMRTResource> resource, void** inputs,
                                          void** outputs, float strength) {
  // The two paths differ: the parent may skip bright frames and ignores strength, while the kernel
  // below enhances every frame at the given strength and always reports 1.
  if (!UseAvx2()) return ZEMLowLightImpl::Process(resource, inputs, outputs, strength);
  LowLightKernelAVX2(enhancer_->Prepare(width_, height_, strength),
                     static_cast<uint8_t*>(inputs[0]));
  *static_cast<uint8_t*>(outputs[1]) = 1;
  return ZEM_OK;
}

std::shared_ptr<ZEMLowLightImpl> ZEMLowLightOperAVX::CreateImpl() {
  return std::make_shared<ZEMLowLightImplAVX>();
}

}  // namespace zem
