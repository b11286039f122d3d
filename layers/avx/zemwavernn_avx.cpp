/*
 * Supplies a recurrent audio network with AVX layers and draws samples from its logits. Each
 * Create method puts a new AVX layer in the caller's pointer, which is of the base type, so the
 * caller's code needs no change.
 */
#include "zem/layers/avx/zemwavernn_avx.h"

#include "layers/avx/kernels/audio.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "zem/layers/avx/zemeltwise_avx.h"
#include "zem/layers/avx/zemgru_avx.h"
#include "zem/layers/avx/zemlinear_avx.h"
#include "zem/layers/avx/zemrelu_avx.h"

namespace zem {

LogPlace ZEMWaveRnnAVX::log_place() const { return "zem.ZEMWaveRnnAVX"; }

ZEMErrorCode_ ZEMWaveRnnAVX::CreateHelperLinear(std::shared_ptr<ZEMLinear>& layer) {
  layer = std::make_shared<ZEMLinearAVX>();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMWaveRnnAVX::CreateHelperGRU(std::shared_ptr<ZEMGRU>& layer) {
  layer = std::make_shared<ZEMGruAVX>();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMWaveRnnAVX::CreateHelperEltwise(std::shared_ptr<ZEMEltwise>& layer) {
  layer = std::make_shared<ZEMEltwiseAVX>();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMWaveRnnAVX::CreateHelperRelu(std::shared_ptr<ZEMReLU>& layer) {
  layer = std::make_shared<ZEMReLUAVX>();
  return ZEM_OK;
}

float ZEMWaveRnnAVX::SampleAvx(const float* logits, float* probabilities, int count) const {
  // With fewer than two choices there is nothing to draw, and `probabilities` is left untouched.
  if (count < 2) return 0;
  // The exponentials aren't divided by their sum here; Draw gets the sum beside them.
  const float sum = GetKernels<AudioKernels>().exponentials(logits, count, probabilities);
  return Draw(probabilities, sum, count);
}

}  // namespace zem
