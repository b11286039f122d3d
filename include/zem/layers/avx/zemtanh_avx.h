/*
 * Gives ZEMTanh an AVX kernel for bands of rows, and overrides the plain Compute as well, which
 * takes whole buffers.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemtanh.h"

namespace zem {

class ZEM_API ZEMTanhAVX : public AvxForm<ZEMTanhAVX, ZEMTanh> {
 public:
  void ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows) const;

 protected:
  LogPlace log_place() const override;
  void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) override;
};

}  // namespace zem
