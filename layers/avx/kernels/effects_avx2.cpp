#include "layers/avx/kernels/effects.h"

#pragma GCC target("avx2")

#include "layers/cpu/effect_planes.h"

namespace zem {

void CKUVDistanceKernelAVX(const float* cos_table, const ChromaKey& key, View in, View out,
                           Band rows) {
  ForEachRow(out, rows, [&](int b, int y) {
    UvDistanceRowByTable(key, cos_table, RgbRowOf(in, b, y), out.row(b, 0, y), out.w);
  });
}

void CKUVDistanceFilterKernelAVX(const float* cos_table, const ChromaKey& key,
                                 const FilterTaps& taps, View in, View distance, View out) {
  // The filter takes `distance` as its input, so the whole plane is filled before the first row is
  // filtered.
  CKUVDistanceKernelAVX(cos_table, key, in, distance, {0, out.h});
  FilterApplyKernelAVX(taps, distance, out, {0, out.h});
}

void CKSUVDistanceKernelAVX(const ChromaKey& key, View in, View out, Band rows) {
  SuvDistance<Pixels::kFloats>(key, in, out, rows);
}

void CKAlphaAdjustKernelAVX(const KeyRamps& ramps, View in, View out, Band rows) {
  AlphaAdjust(ramps, in, out, rows);
}

void CKAlphaMapKernelAVX(const MatteBounds& bounds, View in, View out, Band rows) {
  AlphaMap(bounds, in, out, rows);
}

void CKColorAdjustKernelAVX(const KeyRamps& ramps, View distance, View image, View out, Band rows) {
  // The template takes the image before the distance, the other way round from this signature.
  ColorAdjust(ramps, image, distance, out, rows);
}

void FilterApplyKernelAVX(const FilterTaps& taps, View in, View out, Band rows) {
  Filter(taps, nullptr, in, out, rows);
}

void FilterNormKernelAVX(const FilterTaps& taps, const MatteBounds& bounds, View in, View out,
                         Band rows) {
  Filter(taps, &bounds, in, out, rows);
}

void FrameSmoothKernelAVX(const FrameRing& ring, const float* weights, View out) {
  MixFrames(ring, weights, out, {0, out.h});
}

}  // namespace zem
