#pragma once

#include "zem/layers/cpu/zemsoftmax.h"

namespace zem {

// The logarithm of the softmax; -infinity where that is 0.
class ZEM_API ZEMLogSoftmax : public ZEMSoftmax {
 protected:
  LogPlace log_place() const override;
  void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) override;
  LayerStats WorkPerElement() const override { return {.add_cnt = 1, .mul_cnt = 1, .func_cnt = 2}; }
};

}  // namespace zem
