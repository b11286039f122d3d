#pragma once

#include "d3d/texels.h"
#include "layers/cpu/planes.h"

// Parts of a tensor's texture, for programs that turn into planes no more than the cache holds.
namespace zem {

// These columns and rows of every slice.
inline DeviceView PartOf(DeviceView view, Band x, Band y) {
  view.data = view.row(y.first, 0) + int64_t{x.first} * view.format->texel_size();
  view.width = x.size();
  view.height = y.size();
  return view;
}

// Some whole rows as one, since they follow each other without gaps.
inline DeviceView AsOneRow(const DeviceView& view, Band rows) {
  return PartOf(view, {0, view.width * rows.size()}, {rows.first, rows.first + 1});
}

// Scratch planes that serve a smaller piece than they were made for.
inline ZEMBuffFp32Proxy Shrunk(ZEMBuffFp32Proxy planes, int c, int h, int w) {
  static_cast<ZEMBuffProxy&>(planes) = {1, c, h, w};
  planes.row_stride = (w + 7) / 8 * 8;
  planes.plane_stride = planes.row_stride * h;
  planes.batch_stride = planes.plane_stride * c;
  return planes;
}

inline Planes PlanesOf(const ZEMBuffFp32Proxy& view) {
  Planes planes(view.data, {view.n, view.c, view.h, view.w});
  planes.strides = {view.batch_stride, view.plane_stride, view.row_stride, 1};
  return planes;
}

inline constexpr int kMostPixelsOfPiece = 768;

// work(in, out) with all channels of a few pixels of the pass's rows, as planes of one row. For
// programs whose pixels don't depend on each other. The padding may hold anything.
template <typename Work>
void MapPixels(ProgramPass& pass, const DeviceView& in, const DeviceView& out, Work work) {
  const DeviceView source = AsOneRow(in, pass.y);
  const DeviceView target = AsOneRow(out, pass.y);
  // With few channels, short pieces would spend their time in calls.
  const int most = std::min(in.channels <= 8 ? kMostPixelsOfPiece : 128, source.width);
  const ZEMBuffFp32Proxy from = ScratchPlanes(pass, in.channels, 1, most);
  const ZEMBuffFp32Proxy to = ScratchPlanes(pass, out.channels, 1, most);
  float* spare = pass.Scratch(4 * most);
  for (int x = 0; x < source.width; x += most) {
    const Band piece = {x, std::min(x + most, source.width)};
    const ZEMBuffFp32Proxy read = Shrunk(from, from.c, 1, piece.size());
    const ZEMBuffFp32Proxy made = Shrunk(to, to.c, 1, piece.size());
    ReadPlanes(PartOf(source, piece, {0, 1}), 0, {0, 1}, read, spare);
    work(read, made);
    WritePlanes(made, {0, 1}, PartOf(target, piece, {0, 1}), 0, spare);
  }
}

}  // namespace zem
