/*
 * Converts between rows of texels, where a pixel's four lanes lie together, and planes, where each
 * channel has its own rows. ReadPlanes and WritePlanes go through the channels four at a time, one
 * slice for each step, and leave the rows to TexelsToRows and RowsToTexels. Those choose a loop
 * compiled for the number of lanes in use.
 */
#include "d3d/texels.h"

#include <xmmintrin.h>

namespace zem {
namespace {

template <int kLanes>
void ToRows(const float* texels, int width, float* rows, int64_t apart) {
  int x = 0;
  for (; x + 4 <= width; x += 4) {
    __m128 v[4] = {_mm_loadu_ps(texels + 4 * x), _mm_loadu_ps(texels + 4 * x + 4),
                   _mm_loadu_ps(texels + 4 * x + 8), _mm_loadu_ps(texels + 4 * x + 12)};
    // Before this v[k] is texel k; afterwards it is lane k of four neighbouring texels, ready to
    // be stored in row k.
    _MM_TRANSPOSE4_PS(v[0], v[1], v[2], v[3]);
#pragma GCC unroll 4
    for (int k = 0; k < kLanes; ++k) _mm_storeu_ps(rows + k * apart + x, v[k]);
  }
  for (; x < width; ++x) {
    for (int k = 0; k < kLanes; ++k) rows[k * apart + x] = texels[4 * x + k];
  }
}

template <int kLanes>
void ToTexels(const float* rows, int64_t apart, int width, float* texels) {
  int x = 0;
  for (; x + 4 <= width; x += 4) {
    __m128 v[4];
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k) {
      // Lanes past kLanes have no row behind them, so they are filled with zeros and `rows` is not
      // read there.
      v[k] = k < kLanes ? _mm_loadu_ps(rows + k * apart + x) : _mm_setzero_ps();
    }
    _MM_TRANSPOSE4_PS(v[0], v[1], v[2], v[3]);
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k) _mm_storeu_ps(texels + 4 * (x + k), v[k]);
  }
  for (; x < width; ++x) {
    for (int k = 0; k < 4; ++k) texels[4 * x + k] = k < kLanes ? rows[k * apart + x] : 0;
  }
}

}  // namespace

// Returned by value, since the numbers may lie in the local `spare`.
Texel ChannelValues(const DeviceView& view, int z) {
  float spare[4];
  // One slice serves all where one value does.
  return *reinterpret_cast<const Texel*>(view.Read(0, std::min(z, view.depth - 1), 4, spare));
}

void PerChannel::BeginSlice(int z) {
  const Texel values = ChannelValues(view_, z);
  for (int x = 0; x < width_; ++x) reinterpret_cast<Texel*>(row_)[x] = values;
}

void TexelsToRows(const float* texels, int width, int lanes, float* rows, int64_t apart) {
  static constexpr std::array kTurns = {ToRows<0>, ToRows<1>, ToRows<2>, ToRows<3>, ToRows<4>};
  // Callers pass all the channels that remain: with 6 channels the first slice gets 6, cut to 4,
  // and the second gets 2.
  kTurns[std::clamp(lanes, 0, 4)](texels, width, rows, apart);
}

void RowsToTexels(const float* rows, int64_t apart, int lanes, int width, float* texels) {
  static constexpr std::array kTurns = {ToTexels<0>, ToTexels<1>, ToTexels<2>, ToTexels<3>,
                                        ToTexels<4>};
  kTurns[std::clamp(lanes, 0, 4)](rows, apart, width, texels);
}

ZEMBuffFp32Proxy ScratchPlanes(ProgramPass& pass, int c, int h, int w) {
  ZEMBuffFp32Proxy planes;
  static_cast<ZEMBuffProxy&>(planes) = {1, c, h, w};
  // Rows are rounded up to whole vectors of 8 floats: a width of 10 gives a stride of 16.
  planes.row_stride = (w + 7) / 8 * 8;
  planes.plane_stride = planes.row_stride * h;
  planes.batch_stride = planes.plane_stride * c;
  planes.data = pass.Scratch(planes.batch_stride + w);  // kernels may read that far behind a tensor
  // Clears the last 8 floats of every row, which include all the padding. With a width of 10 these
  // are floats 8 to 15, so pixels 8 and 9 are cleared too and the planes must be filled
  // afterwards.
  for (int64_t row = 1; w % 8 != 0 && row <= int64_t{c} * h; ++row) {
    std::fill_n(planes.data + row * planes.row_stride - 8, 8, 0.0f);
  }
  return planes;
}

// Row y of the view goes to row y of the planes, so `planes` must be high enough for rows.end.
void ReadPlanes(const DeviceView& view, int first_slice, Band rows, const ZEMBuffFp32Proxy& planes,
                float* spare) {
  for (int ch = 0; ch < planes.c; ch += 4) {
    for (int y = rows.first; y < rows.end; ++y) {
      TexelsToRows(view.Read(y, first_slice + ch / 4, 4 * planes.w, spare), planes.w, planes.c - ch,
                   planes.row(0, ch, y), planes.plane_stride);
    }
  }
}

void WritePlanes(const ZEMBuffFp32Proxy& planes, Band rows, const DeviceView& view, int first_slice,
                 float* spare) {
  for (int ch = 0; ch < planes.c; ch += 4) {
    const int z = first_slice + ch / 4;
    for (int y = rows.first; y < rows.end; ++y) {
      float* texels = view.Place(y, z, 4 * planes.w, spare);
      RowsToTexels(planes.row(0, ch, y), planes.plane_stride, planes.c - ch, planes.w, texels);
      view.Store(y, z, 4 * planes.w, texels);
    }
  }
}

}  // namespace zem
