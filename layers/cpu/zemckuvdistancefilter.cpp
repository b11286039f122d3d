/*
 * Chains a colour distance layer and a filter layer, so that the filter works on the distances.
 * Descriptions in text form are refused.
 */
#include "zem/layers/cpu/zemckuvdistancefilter.h"

#include "net/param_reader.h"

namespace zem {

LogPlace ZEMCKUVDistanceFilter::log_place() const { return "zem.ZEMCKSUVDistance"; }

ZEMErrorCode_ ZEMCKUVDistanceFilter::ReadParams(ParamReader& reader) {
  if (reader.is_text()) return ZEM_NOT_SUPPORTED;
  CreateHelperCKUVDistance(ckuvdistance_);
  Add({ckuvdistance_, "_ckuvdistance", "load _ckuvdistance param failed", "CKUVDistance"});
  CreateHelperFilter(filter_);
  Add({filter_, "_filter", "load _filter param failed", "Filter"});
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCKUVDistanceFilter::Config(const char* text) {
  // Turns a call made before loading into an error code, since ckuvdistance_ is created in
  // ReadParams.
  const ZEMErrorCode_ code = CheckMade();
  return code == ZEM_OK ? ckuvdistance_->Config(text) : code;
}

}  // namespace zem
