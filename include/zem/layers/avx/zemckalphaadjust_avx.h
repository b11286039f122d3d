/*
 * Gives ZEMCKAlphaAdjust an AVX kernel through AvxForm; it takes several inputs and works on the
 * band of rows it is handed.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemckalphaadjust.h"

namespace zem {

class ZEM_API ZEMCKAlphaAdjustAVX : public AvxForm<ZEMCKAlphaAdjustAVX, ZEMCKAlphaAdjust> {
 public:
  void ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out,
                  Band rows) const;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
