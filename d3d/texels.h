#pragma once

#include <cstdint>

#include "layers/cpu/map_row.h"
#include "platform/device_program.h"
#include "zem/config/instruction_sets.h"
#include "zem/core/zembuff_proxy.h"

// What programs are made of. A tensor lies in a texture of w x h x ceil(c / 4) texels; slice z
// holds the channels from 4z on.
namespace zem {

// The four lanes of a texel, wherever they lie.
using Texel [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = float;

template <void (*kRun)(ProgramPass&)>
[[gnu::target("avx2"), gnu::flatten]] void RunWithAvx2(ProgramPass& pass) {
  kRun(pass);
}

// A program's function with a second form, for AVX2: all that it can inline is compiled once more.
// Nothing is fused, so both give the same bits.
template <void (*kRun)(ProgramPass&)>
void Twice(ProgramPass& pass) {
  UseAvx2() ? RunWithAvx2<kRun>(pass) : kRun(pass);
}

// ---- rows: a row of texels is a row of 4 x w floats

// An argument of MapTexels: the view's own value at each place.
class TexelsOf {
 public:
  TexelsOf(ProgramPass& pass, const DeviceView& view)
      : view_(view), count_(4 * pass.x.size()), spare_(pass.Scratch(count_)) {}

  void BeginSlice(int) {}
  const float* Row(int y, int z) { return view_.Read(y, z, count_, spare_); }

 private:
  const DeviceView& view_;
  int count_;
  float* spare_;
};

// An argument of MapTexels: the value that UploadPerChannel has given the place's channel.
class PerChannel {
 public:
  PerChannel(ProgramPass& pass, const DeviceView& view)
      : view_(view), width_(pass.x.size()), row_(pass.Scratch(4 * width_)) {}

  void BeginSlice(int z);
  const float* Row(int, int) { return row_; }

 private:
  const DeviceView& view_;
  int width_;
  float* row_;
};

// The values of slice z in a texture of UploadPerChannel.
Texel ChannelValues(const DeviceView& view, int z);

// rows(out, count, in...) for each row of the pass. `out` may be the memory of an `in`.
template <typename Rows, typename... Arguments>
void MapTexelRows(ProgramPass& pass, const DeviceView& out, Rows rows, Arguments... arguments) {
  const int count = 4 * pass.x.size();
  float* spare = pass.Scratch(count);
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    (arguments.BeginSlice(z), ...);
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      float* row = out.Place(y, z, count, spare);
      rows(row, count, arguments.Row(y, z)...);
      out.Store(y, z, count, row);
    }
  }
}

// out = formula(arguments...) for each float of the pass.
template <typename Formula, typename... Arguments>
void MapTexels(ProgramPass& pass, const DeviceView& out, Formula formula, Arguments... arguments) {
  MapTexelRows(
      pass, out, [=](float* row, int count, auto... in) { MapRows(row, count, formula, in...); },
      arguments...);
}

// ---- planes, for the loops of the processor's layers

// Between a row of texels and the rows of its first `lanes` channels, which lie `apart`. Further
// lanes become 0.
void TexelsToRows(const float* texels, int width, int lanes, float* rows, int64_t apart);
void RowsToTexels(const float* rows, int64_t apart, int lanes, int width, float* texels);

// Planes in scratch memory, laid out as a tensor's. Their padding is 0.
ZEMBuffFp32Proxy ScratchPlanes(ProgramPass& pass, int c, int h, int w);
// Some rows of all the planes, from and to the slices from `first_slice` on. `spare` holds a row of
// texels.
void ReadPlanes(const DeviceView& view, int first_slice, Band rows, const ZEMBuffFp32Proxy& planes,
                float* spare);
void WritePlanes(const ZEMBuffFp32Proxy& planes, Band rows, const DeviceView& view, int first_slice,
                 float* spare);

}  // namespace zem
