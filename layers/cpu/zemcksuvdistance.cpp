/*
 * Measures the distance of pixels from the key colour, using its chroma and a term derived from
 * its hue. set_chroma_color fills key_, which Compute hands to SuvDistance.
 */
#include "zem/layers/cpu/zemcksuvdistance.h"

#include <cmath>

#include "layers/cpu/effect_planes.h"

namespace zem {

LogPlace ZEMCKSUVDistance::log_place() const { return "zem.ZEMCKSUVDistance"; }

ZEMErrorCode_ ZEMCKSUVDistance::get_uv_from_rgb(uint32_t r, uint32_t g, uint32_t b, float& y,
                                                float& u, float& v) const {
  float hue = 0;
  return ConvertColor(r, g, b, y, u, v, hue);
}

ZEMErrorCode_ ZEMCKSUVDistance::get_uvh_from_rgb(uint32_t r, uint32_t g, uint32_t b, float& y,
                                                 float& u, float& v, float& h) const {
  const ZEMErrorCode_ code = ConvertColor(r, g, b, y, u, v, h);
  // Makes the term equal for hues on either side of 0, where degrees jump: 350 and 10 give the
  // same value. It runs from 0 at hue 0 to 0.035 at 180.
  if (code == ZEM_OK) h = (1 - std::cos(h * kRadiansPerDegree)) * 0.0175f;
  return code;
}

ZEMErrorCode_ ZEMCKSUVDistance::set_chroma_color(uint32_t r, uint32_t g, uint32_t b) {
  // ConvertColor writes nothing for a bad colour, so key_ then keeps the former one.
  return get_uvh_from_rgb(r, g, b, key_.y_value, key_.u_value, key_.v_value, key_.h_value);
}

void ZEMCKSUVDistance::Compute(const std::vector<ZEMBuffFp32Proxy>& in,
                               const ZEMBuffFp32Proxy& out) {
  SuvDistance<Pixels::kBytes>(key_, in[0], out, {0, out.h});
}

}  // namespace zem
