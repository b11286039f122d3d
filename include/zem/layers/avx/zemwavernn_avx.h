/*
 * Builds ZEMWaveRnn from inner linear, GRU, eltwise and ReLU layers of its own choosing, and draws
 * samples with SampleAvx, which reads count logits and may write to the probabilities array.
 */
#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemwavernn.h"

namespace zem {

class ZEM_API ZEMWaveRnnAVX : public AvxSampleForm<ZEMWaveRnnAVX, ZEMWaveRnn> {
 public:
  float SampleAvx(const float* logits, float* probabilities, int count) const;

 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ CreateHelperLinear(std::shared_ptr<ZEMLinear>& layer) override;
  ZEMErrorCode_ CreateHelperGRU(std::shared_ptr<ZEMGRU>& layer) override;
  ZEMErrorCode_ CreateHelperEltwise(std::shared_ptr<ZEMEltwise>& layer) override;
  ZEMErrorCode_ CreateHelperRelu(std::shared_ptr<ZEMReLU>& layer) override;
};

}  // namespace zem
