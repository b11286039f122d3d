/*
 * Gives ZEMLinear an AVX kernel that takes the whole input and output at once, without a band.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemlinear.h"

namespace zem {

class ZEM_API ZEMLinearAVX : public AvxForm<ZEMLinearAVX, ZEMLinear> {
 public:
  void ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
