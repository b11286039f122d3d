#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemnearestupsample.h"

namespace zem {

// In bands of rows, and with a kernel for rows that become twice as wide.
class ZEM_API ZEMNearestUpsampleAVX : public WithResource<ZEMNearestUpsample> {
 public:
  ZEMNearestUpsampleAVX() { follows_blocks_ = true; }

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 protected:
  void Move(const Planes& in, const Planes& out) const override;
};

}  // namespace zem
