/*
 * Copies a range of channels between two textures by describing both as slices of four channels,
 * which MoveChannels then regroups.
 */
#include "d3d/layers/move_d3d.h"

#include "layers/blocked/kernels/move_channels.h"

namespace zem {
namespace {

template <class Element>
ChannelRange<Element> RangeOf(const DeviceView& view, int y, int first) {
  return {reinterpret_cast<Element*>(view.row(y, 0)), view.depth_pitch / view.format->value_size,
          first};
}

}  // namespace

void MoveTexelChannels(Band rows, const DeviceView& from, int from_first, const DeviceView& to,
                       int to_first, int channels) {
  const auto move = [&]<class Element>(Element) {
    MoveChannels<4, Element>(RangeOf<const Element>(from, rows.first, from_first),
                             RangeOf<Element>(to, rows.first, to_first), channels,
                             int64_t{to.width} * rows.size());
  };
  // Halves travel as 16-bit integers: their bits are moved, never converted, so the element's size
  // is all that matters.
  to.holds_floats() ? move(float()) : move(uint16_t());
}

}  // namespace zem
