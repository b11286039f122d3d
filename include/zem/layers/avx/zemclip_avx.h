#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemclip.h"

namespace zem {

// Unlike the plain form it makes the lower bound of a NaN.
class ZEM_API ZEMClipAVX : public AvxForm<ZEMClipAVX, ZEMClip> {
 public:
  void ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows) const;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
