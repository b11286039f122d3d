/*
 * Gives batch normalisation an AVX scale layer, made once and kept.
 */
#include "zem/layers/avx/zemtorchbn_avx.h"

#include "zem/layers/avx/zemscale_avx.h"

namespace zem {

ZEMErrorCode_ ZEMTorchBnAVX::CreateInnerScale() {
  if (!scale_) scale_ = std::make_shared<ZEMScaleAVX>();
  return ZEM_OK;
}

}  // namespace zem
