/*
 * Gives ZEMPReLU one AVX kernel for bands of rows and a second road, ComputeInBlocks, for buffers
 * in blocks; the constructor sets follows_blocks_.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemprelu.h"

namespace zem {

class ZEM_API ZEMPReLUAVX : public AvxForm<ZEMPReLUAVX, ZEMPReLU> {
 public:
  ZEMPReLUAVX() { follows_blocks_ = true; }

  void ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows) const;

 protected:
  LogPlace log_place() const override;
  void ComputeInBlocks(ZEMBuff& in, ZEMBuff& out) override;
};

}  // namespace zem
