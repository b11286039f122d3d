/*
 * Supplies AVX layers for frame smoothing and filter normalization through the two creation hooks
 * of the base class. Nothing is computed here; the helpers do that.
 */
#include "zem/layers/avx/zemframesmoothfn_avx.h"

#include "zem/layers/avx/zemfilternorm_avx.h"
#include "zem/layers/avx/zemframesmooth_avx.h"

namespace zem {

LogPlace ZEMFrameSmoothFNAVX::log_place() const { return "zem.ZEMFrameSmoothFNAVX"; }

ZEMErrorCode_ ZEMFrameSmoothFNAVX::CreateHelperFrameSmooth(std::shared_ptr<ZEMFrameSmooth>& layer) {
  layer = std::make_shared<ZEMFrameSmoothAVX>();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMFrameSmoothFNAVX::CreateHelperFilterNorm(std::shared_ptr<ZEMFilterNorm>& layer) {
  layer = std::make_shared<ZEMFilterNormAVX>();
  return ZEM_OK;
}

}  // namespace zem
