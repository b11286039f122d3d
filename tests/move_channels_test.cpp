/*
 * Compares MoveChannels with a scalar loop for floats and 16-bit numbers, over start channels 0 to
 * 5 on both sides and 1 to 13 channels.
 */
#include "layers/blocked/kernels/move_channels.h"

#include <numeric>
#include <vector>

#include <gtest/gtest.h>

namespace zem {
namespace {

// The arrays end with the range's last block, so that the sanitizer sees a step beyond it.
template <class Element>
void CheckMove(int from_first, int to_first, int channels) {
  constexpr int kPixels = 3, kFromStride = 16, kToStride = 12;
  // Counting from 1 keeps 0 out of the source, so a zero in the result can come from padding
  // alone.
  std::vector<Element> from((from_first + channels + 3) / 4 * kFromStride);
  std::iota(from.begin(), from.end(), 1);
  std::vector<Element> to((to_first + channels + 3) / 4 * kToStride, 999), expected = to;
  // Runs to the end of the last block: 3 channels to place 2 fill places 2 to 4, zeros follow in 5
  // to 7, and places 0 and 1 keep their 999.
  for (int ch = 0; ch + to_first < int(to.size()) / kPixels; ++ch) {
    const int source = from_first + ch, place = to_first + ch;
    for (int p = 0; p < kPixels; ++p) {
      expected[place / 4 * kToStride + p * 4 + place % 4] =
          ch < channels ? from[source / 4 * kFromStride + p * 4 + source % 4] : 0;
    }
  }
  MoveChannels<4, Element>({from.data(), kFromStride, from_first}, {to.data(), kToStride, to_first},
                           channels, kPixels);
  EXPECT_EQ(expected, to) << channels << " from " << from_first << " to " << to_first;
}

TEST(MoveChannels, ShiftsEveryRangeToEveryPlace) {
  for (int from = 0; from < 6; ++from) {
    for (int to = 0; to < 6; ++to) {
      for (int channels = 1; channels < 14; ++channels) {
        CheckMove<float>(from, to, channels);
        CheckMove<uint16_t>(from, to, channels);
      }
    }
  }
}

}  // namespace
}  // namespace zem
