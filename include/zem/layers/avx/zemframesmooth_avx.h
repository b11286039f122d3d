/*
 * Gives ZEMFrameSmooth an AVX kernel that takes no band and, not being const, may change the
 * layer's members.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemframesmooth.h"

namespace zem {

class ZEM_API ZEMFrameSmoothAVX : public AvxForm<ZEMFrameSmoothAVX, ZEMFrameSmooth> {
 public:
  void ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out);

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
