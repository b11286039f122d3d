#pragma once

#include "layers/cpu/effect_rows.h"
#include "layers/cpu/mirrored_tap.h"
#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/layers/cpu/effect_settings.h"
#include "zem/layers/cpu/frame_ring.h"

// The row functions of the image effects on a band of rows of planar tensors. As they are, this is
// compiled once for each instruction set.
namespace zem {
namespace {

using View = const ZEMBuffFp32Proxy&;

void ForEachRow(View out, Band rows, auto work) {
  for (int b = 0; b < out.n; ++b) {
    for (int y = rows.first; y < rows.end; ++y) work(b, y);
  }
}

inline RgbRow RgbRowOf(View image, int b, int y) {
  return {image.row(b, 0, y), image.row(b, 1, y), image.row(b, 2, y)};
}

template <Pixels kPixels>
void SuvDistance(const ChromaKey& key, View in, View out, Band rows) {
  ForEachRow(out, rows, [&](int b, int y) {
    SuvDistanceRow<kPixels>(key, RgbRowOf(in, b, y), out.row(b, 0, y), out.w);
  });
}

inline void AlphaAdjust(const KeyRamps& ramps, View in, View out, Band rows) {
  ForEachRow(out, rows, [&](int b, int y) {
    AlphaAdjustRow(ramps, in.row(b, 0, y), out.row(b, 0, y), out.w);
  });
}

inline void ColorAdjust(const KeyRamps& ramps, View image, View distance, View out, Band rows) {
  ForEachRow(out, rows, [&](int b, int y) {
    RemoveSpillRow(ramps, RgbRowOf(image, b, y), distance.row(b, 0, y), out.row(b, 0, y),
                   out.row(b, 1, y), out.row(b, 2, y), out.w);
    AlphaAdjustRow(ramps, distance.row(b, 0, y), out.row(b, 3, y), out.w);
  });
}

inline void AlphaMap(const MatteBounds& bounds, View in, View out, Band rows) {
  for (int ch = 0; ch < out.c; ++ch) {
    ForEachRow(out, rows, [&](int b, int y) {
      AlphaMapRow(bounds, in.row(b, ch, y), out.row(b, ch, y), out.w);
    });
  }
}

// Of channel 0. Where there are bounds, the sums are then mapped between them.
inline void Filter(const FilterTaps& taps, const MatteBounds* bounds, View in, View out,
                   Band rows) {
  ForEachRow(out, rows, [&](int b, int y) {
    float* row = out.row(b, 0, y);
    FilterRow(
        taps, [&](int dy) { return in.row(b, 0, MirroredTap(y, dy, in.h)); },
        [&](int x, int dx) { return MirroredTap(x, dx, in.w); }, row, out.w);
    if (bounds) AlphaMapRow(*bounds, row, row, out.w);
  });
}

// The first weight is the oldest frame's.
inline void MixFrames(const FrameRing& ring, const float* weights, View out, Band rows) {
  for (int y = rows.first; y < rows.end; ++y) {
    const auto next_frame = [&, age = ring.count]() mutable {
      return ring.Frame(--age) + int64_t{y} * ring.w;
    };
    WeightedSumRow(ring.count, next_frame, weights, out.row(0, 0, y), out.w);
  }
}

}  // namespace
}  // namespace zem
