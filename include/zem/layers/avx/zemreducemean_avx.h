/*
 * Gives ZEMReduceMean an AVX kernel that takes a list of inputs and whole buffers, with no band of
 * rows.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemreducemean.h"

namespace zem {

class ZEM_API ZEMReduceMeanAVX : public AvxForm<ZEMReduceMeanAVX, ZEMReduceMean> {
 public:
  void ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) const;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
