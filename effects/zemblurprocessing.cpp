/*
 * Smooths a plane of bytes in place and keeps its edges. A running value follows the pixels, and
 * each pass runs one in both directions and stores the mean of the two. The backward results wait
 * in a scratch buffer, since the forward run overwrites the plane. Init has to come first, as both
 * passes read its size and strength.
 */
#include "zem/effects/zemblurprocessing.h"

#include <algorithm>
#include <cstdlib>

namespace zem {
namespace {

// [strength][difference]: how many 256ths of its distance to a pixel the running value keeps.
constexpr uint8_t kRangeWeights[10][256] = {
    {0, 229, 170, 100, 45, 32, 18, 8, 2},
    {0, 242, 204, 155, 105, 63, 34, 16, 7, 2},
    {0, 245, 215, 173, 135, 97, 53, 45, 24, 15, 8, 3, 1},
    {0, 248, 225, 193, 155, 117, 83, 55, 34, 20, 11, 5, 2, 1},
    {0, 249, 230, 205, 168, 135, 104, 76, 60, 35, 22, 14, 8, 5, 2, 1},
    {0, 250, 236, 213, 185, 155, 124, 96, 71, 50, 34, 22, 14, 8, 5, 2, 1},
    {0, 252, 242, 222, 200, 170, 142, 115, 95, 72, 52, 37, 20, 15, 10, 7, 4, 2, 1},
    {0, 253, 245, 230, 215, 188, 157, 133, 110, 88, 70, 53, 40, 28, 20, 13, 9, 6, 4, 2, 1, 1},
    {0,  253, 245, 233, 217, 198, 177, 155, 133, 112, 92, 74,
     58, 45,  34,  25,  18,  13,  9,   6,   4,   2,   1,  1},
    {0,  254, 248, 238, 225, 210, 193, 174, 155, 135, 117, 99, 83, 68,
     55, 44,  34,  26,  20,  15,  11,  8,   5,   4,   2,   1,  1},
};

}  // namespace

ZEMErrorCode_ ZEMBlurProcessing::Init(int width, int height, int strength) {
  width_ = width;
  height_ = height;
  strength_ = std::clamp(strength, 0, 9);
  return ZEM_OK;
}

// Weights fall as the difference grows and reach 0, where the result is the pixel itself, so
// strong edges stay. At strength 0, running 100 and pixel 98 differ by 2, which weighs 170: (340 +
// 25088) >> 8 = 99. Negative differences round down as well: 98 and 100 give 98.
uint8_t ZEMBlurProcessing::Step(int running, int pixel) const {
  const int difference = running - pixel;
  return (kRangeWeights[strength_][std::abs(difference)] * difference + 256 * pixel) >> 8;
}

// All columns advance together, so that memory is read along rows.
ZEMErrorCode_ ZEMBlurProcessing::VerticalPass(std::shared_ptr<ZEMRTResource>, uint8_t* plane) {
  // The first and last rows only start the two runs and stay unchanged, so fewer than three rows
  // leave nothing to do.
  if (width_ < 1 || height_ < 3) return ZEM_OK;
  const int64_t width = width_;
  const int64_t last_row = (height_ - 1) * width;
  column_scratch_.resize(last_row + width);
  uint8_t* const backward = column_scratch_.data();
  std::copy_n(plane + last_row, width, backward + last_row);
  // Goes upwards, because each value needs the one a row below it, and must finish before the
  // plane is written.
  for (int64_t i = last_row - 1; i >= width; --i) backward[i] = Step(backward[i + width], plane[i]);

  uint8_t* const running = backward;  // the first row has no backward results
  std::copy_n(plane, width, running);
  for (int64_t row = width; row < last_row; row += width) {
    for (int x = 0; x < width; ++x) {
      running[x] = Step(running[x], plane[row + x]);
      plane[row + x] = (backward[row + x] + running[x]) >> 1;
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMBlurProcessing::HorizontalPass(std::shared_ptr<ZEMRTResource>, uint8_t* plane) {
  if (width_ < 1) return ZEM_OK;
  row_scratch_.resize(width_);
  for (int64_t y = 0; y < height_; ++y) {
    uint8_t* const row = plane + y * width_;
    // Starting from the end pixel makes the first Step return that pixel unchanged.
    uint8_t running = row[width_ - 1];
    for (int x = width_ - 1; x >= 0; --x) row_scratch_[x] = running = Step(running, row[x]);
    running = row[0];
    for (int x = 0; x < width_; ++x) {
      running = Step(running, row[x]);
      row[x] = (row_scratch_[x] + running) >> 1;
    }
  }
  return ZEM_OK;
}

}  // namespace zem
