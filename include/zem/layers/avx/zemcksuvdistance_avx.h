#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemcksuvdistance.h"

namespace zem {

// Takes pixels as they are, where the plain form cuts them to bytes.
class ZEM_API ZEMCKSUVDistanceAVX : public AvxForm<ZEMCKSUVDistanceAVX, ZEMCKSUVDistance> {
 public:
  void ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out,
                  Band rows) const;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
