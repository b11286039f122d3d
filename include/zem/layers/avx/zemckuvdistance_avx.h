#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemckuvdistance.h"

namespace zem {

// Takes pixels as they are, where the plain form cuts them to bytes, and rounds differences in hue
// to whole degrees.
class ZEM_API ZEMCKUVDistanceAVX : public AvxForm<ZEMCKUVDistanceAVX, ZEMCKUVDistance> {
 public:
  void ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out,
                  Band rows) const;
  const float* get_cos_table() const override { return cos_table_; }

 protected:
  LogPlace log_place() const override;

 private:
  static const float* SharedCosTable();

  const float* cos_table_ = SharedCosTable();
};

}  // namespace zem
