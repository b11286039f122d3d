/*
 * Gives ZEMSoftmax an AVX kernel for one input, working on a band of rows without changing the
 * layer.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemsoftmax.h"

namespace zem {

class ZEM_API ZEMSoftmaxAVX : public AvxForm<ZEMSoftmaxAVX, ZEMSoftmax> {
 public:
  void ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows) const;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
