/*
 * Gives two related activations, ZEMHSigmoid and ZEMHSwish, an AVX kernel each. Both take one
 * input and a band of rows, and neither overrides log_place.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemhsigmoid.h"
#include "zem/layers/cpu/zemhswish.h"

namespace zem {

class ZEM_API ZEMHSigmoidAVX : public AvxForm<ZEMHSigmoidAVX, ZEMHSigmoid> {
 public:
  void ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows) const;
};

class ZEM_API ZEMHSwishAVX : public AvxForm<ZEMHSwishAVX, ZEMHSwish> {
 public:
  void ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows) const;
};

}  // namespace zem
