#pragma once

#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

// Moves a range of channels from one blocked image to another, without planes in between. With 4
// lanes this is baseline code; for more, include it inside the region of their instructions.
namespace zem {
namespace {

// One side of a move: some pixels that follow each other, in every block.
template <class Element>
struct ChannelRange {
  Element* data;         // the first of the pixels, in block 0
  int64_t block_stride;  // in elements
  int64_t first;         // channel
};

template <int kLanes, class Element>
struct ChannelMover {
  static_assert(sizeof(Element) == 2 || sizeof(Element) == 4);
  using Lane = std::conditional_t<sizeof(Element) == 2, int16_t, int32_t>;
  typedef Lane Pixel __attribute__((vector_size(kLanes * sizeof(Lane))));

  // Lanes [begin, end) of `to` are those from kShift + begin on of `low` and `high` side by side.
  // The shift is a constant: chosen at run time it takes 2.6 times as long.
  template <int kShift, int... kLane>
  static void Block(const Element* low, const Element* high, Element* to, int begin, int end,
                    int64_t pixels) {
    const Pixel lane = {kLane...};
    const Pixel kept = lane < Lane(begin), moved = ~kept & (lane < Lane(end));
    const bool whole = begin == 0 && end == kLanes;
    if (kShift == 0 && whole) return void(std::memcpy(to, low, pixels * sizeof(Pixel)));
    for (int64_t i = 0; i < pixels * kLanes; i += kLanes) {
      Pixel a, b, old = {};
      std::memcpy(&a, low + i, sizeof a);
      std::memcpy(&b, high + i, sizeof b);
      if (begin > 0) std::memcpy(&old, to + i, sizeof old);
      Pixel pixel = __builtin_shufflevector(a, b, (kLane + kShift)...);
      if (!whole) pixel = (pixel & moved) | (old & kept);
      std::memcpy(to + i, &pixel, sizeof pixel);
    }
  }

  template <int... kLane>
  static auto BlockFor(int shift, std::integer_sequence<int, kLane...>) {
    using Function = void (*)(const Element*, const Element*, Element*, int, int, int64_t);
    static constexpr Function kByShift[] = {Block<kLane, kLane...>...};
    return kByShift[shift];
  }
};

// Channels before `to.first` stay as they are, lanes behind the range in its last block become 0:
// ranges that are moved in rising order make a whole image. Only blocks that hold a channel of the
// range are touched, on either side.
template <int kLanes, class Element>
void MoveChannels(ChannelRange<const Element> from, ChannelRange<Element> to, int64_t channels,
                  int64_t pixels) {
  if (channels <= 0 || pixels <= 0) return;
  const int shift = ((from.first - to.first) % kLanes + kLanes) % kLanes;
  const auto move =
      ChannelMover<kLanes, Element>::BlockFor(shift, std::make_integer_sequence<int, kLanes>());
  const int64_t end = to.first + channels;
  for (int64_t at = to.first; at < end;) {
    const int begin = at % kLanes;
    const int count = end - at < kLanes - begin ? end - at : kLanes - begin;
    const int64_t source = from.first + at - to.first;
    // Where all lanes come from one block, that one stands for both.
    move(from.data + source / kLanes * from.block_stride,
         from.data + (source + count - 1) / kLanes * from.block_stride,
         to.data + at / kLanes * to.block_stride, begin, begin + count, pixels);
    at += count;
  }
}

}  // namespace
}  // namespace zem
