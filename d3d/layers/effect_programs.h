#pragma once

#include "d3d/layers/effect_d3d.h"
#include "d3d/texels.h"
#include "layers/cpu/effect_rows.h"
#include "zem/layers/cpu/effect_settings.h"

// What the programs of the image effects share. They compute with their twins' row functions.
namespace zem {
namespace {

template <void (*kRun)(ProgramPass&)>
constexpr Program kEffect = {.group = kEffectGroup, .run = Twice<kRun>, .frame = {'u', 0}};

// One row of the first channels of a texture, each channel in a row of its own.
class ChannelRows {
 public:
  ChannelRows(ProgramPass& pass, const DeviceView& view, int channels)
      : view_(view),
        width_(pass.x.size()),
        channels_(channels),
        rows_(pass.Scratch(channels * width_)),
        spare_(pass.Scratch(4 * width_)) {}

  float* operator[](int channel) const { return rows_ + channel * width_; }
  RgbRow rgb() const { return {(*this)[0], (*this)[1], (*this)[2]}; }

  const ChannelRows& Load(int y) const {
    TexelsToRows(view_.Read(y, 0, 4 * width_, spare_), width_, channels_, rows_, width_);
    return *this;
  }
  void Store(int y) const {
    float* texels = view_.Place(y, 0, 4 * width_, spare_);
    RowsToTexels(rows_, width_, channels_, width_, texels);
    view_.Store(y, 0, 4 * width_, texels);
  }

 private:
  const DeviceView& view_;
  int width_;
  int channels_;
  float* rows_;
  float* spare_;
};

// A row of distances from the key colour. On the device a NaN lies at the foot of every ramp.
inline const float* LoadDistances(const ChannelRows& map, int y, int width) {
  float* row = map.Load(y)[0];
  MapRow(row, row, width, [](float value) { return value == value ? value : 0; });
  return row;
}

}  // namespace
}  // namespace zem
