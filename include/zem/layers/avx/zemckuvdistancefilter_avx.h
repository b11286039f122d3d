/*
 * Leaves the work to the plain composite and overrides only the makers of its two inner layers,
 * and the log place.
 */
#pragma once

#include "zem/layers/cpu/zemckuvdistancefilter.h"

namespace zem {

class ZEM_API ZEMCKUVDistanceFilterAVX : public ZEMCKUVDistanceFilter {
 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ CreateHelperCKUVDistance(std::shared_ptr<ZEMCKUVDistance>& layer) override;
  ZEMErrorCode_ CreateHelperFilter(std::shared_ptr<ZEMFilter>& layer) override;
};

}  // namespace zem
