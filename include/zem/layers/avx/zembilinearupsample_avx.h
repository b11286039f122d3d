#pragma once

#include <memory>

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zembilinearupsample.h"

namespace zem {

struct BilinearTables;

class ZEM_API ZEMBilinearUpsampleAVX : public AvxForm<ZEMBilinearUpsampleAVX, ZEMBilinearUpsample> {
 public:
  ZEMBilinearUpsampleAVX();
  ~ZEMBilinearUpsampleAVX() override;

  void ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out);

 protected:
  // Without align_corners, a single row or column samples the input's middle.
  Place PlaceOf(int index, int in_size, int out_size) const override;
  virtual bool may_fuse() const { return true; }
  LogPlace log_place() const override;

 private:
  std::unique_ptr<BilinearTables> tables_;
};

}  // namespace zem
