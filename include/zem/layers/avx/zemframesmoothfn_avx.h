/*
 * Swaps in other inner layers for the smoothing and the filter norm through their makers; the rest
 * is the plain composite's.
 */
#pragma once

#include "zem/layers/cpu/zemframesmoothfn.h"

namespace zem {

class ZEM_API ZEMFrameSmoothFNAVX : public ZEMFrameSmoothFN {
 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ CreateHelperFrameSmooth(std::shared_ptr<ZEMFrameSmooth>& layer) override;
  ZEMErrorCode_ CreateHelperFilterNorm(std::shared_ptr<ZEMFilterNorm>& layer) override;
};

}  // namespace zem
