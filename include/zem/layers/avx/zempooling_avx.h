#pragma once

#include "zem/layers/cpu/zempooling.h"

namespace zem {

// Reads the input where it lies: only the plain road copies it into the bordered tensors.
class ZEM_API ZEMPoolingAVX : public ZEMPooling {
 public:
  ZEMErrorCode_ PoolingGlobal(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                              Tensors& outputs) override;
  ZEMErrorCode_ PoolingCommon(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                              Tensors& outputs) override;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
