#pragma once

#include <span>

#include "core/bands.h"
#include "zem/core/large_vector.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/net/zemlayer.h"

// What quantised layers of all kinds share.
namespace zem {

inline ZEMBuffInt8Proxy Int8View(ZEMBuff& buffer) {
  ZEMBuffInt8Proxy view;
  FillBuffInt8Proxy(buffer, view);
  return view;
}

inline ZEMBuffNhwc4UInt8Proxy Uint8View(ZEMBuff& buffer, float scale = 0, uint8_t zero_point = 0) {
  ZEMBuffNhwc4UInt8Proxy view;
  FillBuffNhwc4UInt8Proxy(buffer, view);
  view.scale = scale;
  view.zero_point = zero_point;
  return view;
}

inline ZEMBuffNhwcFp32Proxy NhwcView(ZEMBuff& buffer) {
  ZEMBuffNhwcFp32Proxy view;
  FillBuffNhwcFp32Proxy(buffer, view);
  return view;
}

// Calls work(row of a, row of b) for two planar views of the same dimensions.
template <class A, class B, typename Work>
void ForEachRowPair(const A& a, const B& b, Work work) {
  for (int64_t n = 0; n < a.n; ++n) {
    for (int64_t ch = 0; ch < a.c; ++ch) {
      auto* from = a.data + n * a.batch_stride + ch * a.plane_stride;
      auto* to = b.data + n * b.batch_stride + ch * b.plane_stride;
      for (int64_t y = 0; y < a.h; ++y) work(from + y * a.row_stride, to + y * b.row_stride);
    }
  }
}

// A band of a view's rows.
template <class View>
View RowsOf(View view, Band rows) {
  view.data += rows.first * view.row_stride;
  view.h = rows.size();
  return view;
}
inline ZEMBuffNhwcFp32Proxy RowsOf(ZEMBuffNhwcFp32Proxy view, Band rows) {
  view.data += int64_t{rows.first} * view.w * view.c;
  view.h = rows.size();
  return view;
}
// Of one picture.
template <class View>
View RowsOf(View view, int picture, Band rows) {
  view.data += picture * view.batch_stride;
  view.n = 1;
  return RowsOf(view, rows);
}

// Bands for a step that does little with each element: one in modes whose layers don't share rows.
inline int LightBands(const ZEMRTResource& rt, const ZEMLayer& layer, const ZEMBuffProxy& size) {
  const double vectors = size.n / 8.0 * size.c * size.h * size.w;
  return rt.shares_rows() ? BandsFor(vectors, layer.default_thread_cnt(), kLeastLightWork) : 1;
}

// work(rows) for those bands, which begin at multiples of `step`.
template <typename Work>
void ForCodeRows(ZEMRTResource& rt, const ZEMLayer& layer, const ZEMBuffProxy& size,
                 const Work& work, int step = 1) {
  const int bands = LightBands(rt, layer, size);
  ForBands(rt, bands, [&](int band) {
    const Band rows = PartOf({0, size.h}, step, band, bands);
    if (rows.size() > 0) work(rows);
  });
}

// The same for steps that take all pixels as one run, in eights, and may round the last few
// otherwise: every band but the last has whole eights.
template <typename Work>
void ForPixelRows(ZEMRTResource& rt, const ZEMLayer& layer, const ZEMBuffProxy& size,
                  const Work& work) {
  if (size.n != 1) return work(Band{0, size.h});
  ForCodeRows(rt, layer, size, work, 8);
}

// Some planes, or some rows of all of them.
struct CodePart {
  Band channels, rows;

  // Of one picture, and the channels of all; a single one serves all parts.
  ZEMBuffInt8Proxy Of(ZEMBuffInt8Proxy view, int picture) const {
    return RowsOf(ChannelsOf(view), picture, rows);
  }
  ZEMBuffInt8Proxy ChannelsOf(ZEMBuffInt8Proxy view) const {
    if (view.c == 1) return view;
    view.data += channels.first * view.plane_stride;
    view.c = channels.size();
    return view;
  }
};

// In bands of a few rows, threads would mostly wait for codes that others hold. There they share
// channels, and keep theirs from layer to layer.
inline bool SharesChannels(const ZEMBuffProxy& size, int bands) {
  constexpr int kLeastRows = 16;
  return bands > 1 && size.h < kLeastRows * bands && size.c >= bands;
}

// work(part, band) for every band.
template <typename Work>
void ForCodeParts(ZEMRTResource& rt, int bands, const ZEMBuffProxy& size, const Work& work) {
  const bool by_channels = SharesChannels(size, bands);
  ForBands(rt, bands, [&](int band) {
    CodePart part = {{0, size.c}, {0, size.h}};
    Band& shared = by_channels ? part.channels : part.rows;
    shared = PartOf(shared, 1, band, bands);
    if (shared.size() > 0) work(part, band);
  });
}

// One plane, of all pictures' counted through.
inline ZEMBuffInt8Proxy PlaneOf(ZEMBuffInt8Proxy view, int plane) {
  view.data += plane / view.c * view.batch_stride + plane % view.c * view.plane_stride;
  view.n = view.c = 1;
  return view;
}

// Whether there are `count` scales that one can divide by.
bool HasScales(const std::vector<float>& scales, size_t count);
// Of the first inputs and outputs, with their zero points.
bool HasUint8Scales(const ZEMLayer& layer, size_t inputs, size_t outputs);

// 12 and a log line unless the table has given what the layer needs.
ZEMErrorCode_ RequireTable(bool complete, const ZEMLayer& layer, const LogPlace& place);
// The scales of the first inputs and outputs; for uint8 their zero points too.
ZEMErrorCode_ RequireInt8Scales(const ZEMLayer& layer, size_t inputs, size_t outputs,
                                const LogPlace& place);
ZEMErrorCode_ RequireUint8Scales(const ZEMLayer& layer, size_t inputs, size_t outputs,
                                 const LogPlace& place);

// For int8 layers that may stand in dynamic nets, before they compute: there the input's scale is
// the one that its producer has just measured, and the output's is yet to be set.
ZEMErrorCode_ UpdateScales(ZEMLayer& layer, const LogPlace& place);

// Weights of codes that have one scale.
template <typename Code>
std::shared_ptr<float> DividedBy(const LargeVector<Code>& codes, float scale) {
  const auto weights = std::make_shared<LargeVector<float>>(codes.size() + 1);  // never null
  for (size_t i = 0; i < codes.size(); ++i) (*weights)[i] = codes[i] / scale;
  return {weights, weights->data()};
}

// The codes of `rows` rows of `columns` weights, each row with a scale of its own.
void QuantizeRows(const float* weights, int rows, int64_t columns, const float* scales,
                  int8_t* codes);
// And back: `factors` are the scales' reciprocals.
void ExpandRows(const int8_t* codes, int rows, int64_t columns, const float* factors,
                float* weights);

// Moves a bias as far from the ends of int32 as the products of these weights with inputs up to
// `largest_input` can carry it, so that no sum wraps.
int32_t LimitBias(int32_t bias, std::span<const int8_t> weights, int largest_input);

}  // namespace zem
