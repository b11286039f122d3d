/*
 * Gives ZEMEltwise an AVX kernel for bands of rows and its own log line for unequal sizes.
 * BlockedEltwise builds on this class.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemeltwise.h"

namespace zem {

class ZEM_API ZEMEltwiseAVX : public AvxForm<ZEMEltwiseAVX, ZEMEltwise> {
 public:
  void ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out,
                  Band rows) const;

 protected:
  LogPlace log_place() const override;
  void LogUnequalSize(const Tensors& inputs, size_t index) const override;
};

}  // namespace zem
