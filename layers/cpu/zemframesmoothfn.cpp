#include "zem/layers/cpu/zemframesmoothfn.h"

#include "net/param_reader.h"

namespace zem {

// The tag and the lines name other layers, but hosts know them so.
LogPlace ZEMFrameSmoothFN::log_place() const { return "zem.ZEMCKAlphaAdjustFN"; }

ZEMErrorCode_ ZEMFrameSmoothFN::ReadParams(ParamReader& reader) {
  if (reader.is_text()) return ZEM_NOT_SUPPORTED;
  CreateHelperFrameSmooth(framesmooth_);
  Add({.layer = framesmooth_,
       .suffix = "_framesmooth",
       .load_failed = "load _framesmooth param failed",
       .type = "FrameSmooth",
       .forward_failed = "forward ckuvdistance failed",
       .whole_suffix = true});
  CreateHelperFilterNorm(filternorm_);
  Add({filternorm_, "_filternorm", "load _filter param failed", "FilterNorm",
       "forward filter failed"});
  return ZEM_OK;
}

}  // namespace zem
