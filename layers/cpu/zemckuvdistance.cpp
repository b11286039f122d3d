/*
 * Writes a distance from the key colour for each output pixel, row by row through UvDistanceRow.
 * The colour has to be set first, as Compute takes it from key_.
 */
#include "zem/layers/cpu/zemckuvdistance.h"

#include "layers/cpu/effect_planes.h"

namespace zem {

LogPlace ZEMCKUVDistance::log_place() const { return "zem.ZEMCKUVDistance"; }

ZEMErrorCode_ ZEMCKUVDistance::get_uv_from_rgb(uint32_t r, uint32_t g, uint32_t b, float& y,
                                               float& u, float& v, float& h) const {
  return ConvertColor(r, g, b, y, u, v, h);
}

ZEMErrorCode_ ZEMCKUVDistance::set_chroma_color(uint32_t r, uint32_t g, uint32_t b) {
  // The hue is stored just as ConvertColor returns it. A refused colour leaves key_ as it was.
  return get_uv_from_rgb(r, g, b, key_.y_value, key_.u_value, key_.v_value, key_.h_value);
}

void ZEMCKUVDistance::Compute(const std::vector<ZEMBuffFp32Proxy>& in,
                              const ZEMBuffFp32Proxy& out) {
  ForEachRow(out, {0, out.h}, [&](int b, int y) {
    UvDistanceRow<Pixels::kBytes>(key_, RgbRowOf(in[0], b, y), out.row(b, 0, y), out.w);
  });
}

}  // namespace zem
