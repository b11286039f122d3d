/*
 * Gives ZEMGridSampler an AVX kernel that gets whole buffers, not a band, and isn't const, unlike
 * most kernels here.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemgridsampler.h"

namespace zem {

class ZEM_API ZEMGridSamplerAVX : public AvxForm<ZEMGridSamplerAVX, ZEMGridSampler> {
 public:
  void ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out);

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
