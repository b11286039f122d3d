/*
 * Gives ZEMCKAlphaMap an AVX kernel through AvxForm, with several inputs, one output and a band of
 * rows per call.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemckalphamap.h"

namespace zem {

class ZEM_API ZEMCKAlphaMapAVX : public AvxForm<ZEMCKAlphaMapAVX, ZEMCKAlphaMap> {
 public:
  void ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out,
                  Band rows) const;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
