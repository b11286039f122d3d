#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemrelu.h"

namespace zem {

// Unlike the plain form it makes 0 of a NaN, unless it leaks.
class ZEM_API ZEMReLUAVX : public AvxForm<ZEMReLUAVX, ZEMReLU> {
 public:
  void ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows) const;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
