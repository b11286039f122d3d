/*
 * Gives ZEMESF an AVX kernel with one input, run on bands of rows, and its own log line for
 * unknown operations.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemesf.h"

namespace zem {

class ZEM_API ZEMESFAVX : public AvxForm<ZEMESFAVX, ZEMESF> {
 public:
  void ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows) const;

 protected:
  LogPlace log_place() const override;
  void LogUnknownOperation() const override;
};

}  // namespace zem
