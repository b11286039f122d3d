#pragma once

#include <algorithm>
#include <climits>
#include <cstdint>

namespace zem {

// How many windows of `kernel` elements, `dilation` apart, fit side by side into `size`, one every
// `stride`. Every layer that slides a window sizes its output with this.
constexpr int WindowCount(int64_t size, int kernel, int stride, int dilation = 1) {
  const int64_t room = size - static_cast<int64_t>(dilation) * (kernel - 1) - 1;
  return room < 0 ? 0 : static_cast<int>(std::min<int64_t>(room / stride + 1, INT_MAX));
}

// The elements that one result is made of, visited by channel, then row, then column.
struct Window {
  int c = 1;
  int h = 1;
  int w = 1;
  int64_t plane = 0;  // from one channel, row or column to the next
  int64_t row = 0;
  int64_t column = 1;
};

// Where the results go and where each one's window begins, counted from the first.
struct WindowGrid {
  int h = 1;
  int w = 1;
  int64_t src_row = 0;
  int64_t src_column = 1;
  int64_t dst_row = 0;
  int64_t dst_column = 1;
};

// The kernels of one group of output channels. They read the same windows.
struct WindowWeights {
  int64_t channels = 1;
  const float* weight = nullptr;  // one for each element of the window
  int64_t weight_stride = 0;      // from one channel's to the next one's
  const float* start = nullptr;   // what each channel's sums begin with; null: 0
  bool adds = false;              // every sum begins with what stands in the result's place
  int64_t dst_plane = 0;          // from one channel's results to the next one's
};

// Convolution, matrix product and linear layers: every result is the start value plus weight times
// element, added one after another in the window's order, each product and each sum rounded.
void SumProducts(const Window& window, const WindowGrid& grid, const WindowWeights& weights,
                 const float* src, float* dst);
// The plain sum, the sum of the squares and the mean, in the same order. Every 256 elements begin
// a new sum, and these are added up.
void SumWindows(const Window& window, const WindowGrid& grid, const float* src, float* dst);
void SumSquares(const Window& window, const WindowGrid& grid, const float* src, float* dst);
void AverageWindows(const Window& window, const WindowGrid& grid, const float* src, float* dst);
// The largest element, or the lowest float when all are NaN.
void MaxWindows(const Window& window, const WindowGrid& grid, const float* src, float* dst);

}  // namespace zem
