/*
 * Supplies the two helper layers of the combined distance and filter layer in their AVX classes,
 * so that both of its parts run with the AVX code; neither creation reports an error.
 */
#include "zem/layers/avx/zemckuvdistancefilter_avx.h"

#include "zem/layers/avx/zemckuvdistance_avx.h"
#include "zem/layers/avx/zemfilter_avx.h"

namespace zem {

LogPlace ZEMCKUVDistanceFilterAVX::log_place() const { return "zem.ZEMCKSUVDistanceFilterAvx"; }

ZEMErrorCode_ ZEMCKUVDistanceFilterAVX::CreateHelperCKUVDistance(
    std::shared_ptr<ZEMCKUVDistance>& layer) {
  layer = std::make_shared<ZEMCKUVDistanceAVX>();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCKUVDistanceFilterAVX::CreateHelperFilter(std::shared_ptr<ZEMFilter>& layer) {
  layer = std::make_shared<ZEMFilterAVX>();
  return ZEM_OK;
}

}  // namespace zem
