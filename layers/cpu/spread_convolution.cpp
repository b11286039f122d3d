/*
 * Cuts every kernel into parts when the weights are synced, then runs one smaller convolution for
 * each output position within a stride. SyncParamToDev packs copies of the weights into parts_ and
 * Compute only reads them, so it has to run first, and again when the weights change. Both take
 * their taps from TapsFrom, so that a packed part has the shape of the window that reads it.
 */
#include "layers/cpu/spread_convolution.h"

#include <algorithm>

#include "core/strided_copy.h"
#include "layers/cpu/windows.h"

namespace zem {
namespace {

// The rows or columns of a kernel that make a part.
struct Taps {
  int first;
  int count;
};

Taps TapsFrom(int first, int kernel, int stride) {
  return {first, WindowCount(kernel - first, 1, stride)};
}

// Those under which the windows number `at`, `at` + stride and so on find the elements.
Taps TapsOfWindow(int at, int kernel, int stride) {
  // Elements lie at kernel - 1 and whole strides from there, so tap t counts where at + t hits
  // one. With kernel 4 and stride 2, window 0 uses taps 1 and 3, window 1 taps 0 and 2.
  const int first = (kernel - 1 - at) % stride;
  // The remainder is negative for windows that begin behind the first element: kernel 2, stride 4
  // and at 3 give -2, which becomes 2, with a count of 0.
  return TapsFrom(first < 0 ? first + stride : first, kernel, stride);
}

}  // namespace

ZEMErrorCode_ SpreadConvolution::SyncParamToDev() {
  const int64_t kernel = int64_t{kernel_h_} * kernel_w_;
  const int64_t kernels = weight_data_size_ / kernel;
  parts_.clear();
  if (kernels == 0) return ZEMConvolution::SyncParamToDev();
  for (int y = 0; y < std::min(input_stride_h_, kernel_h_); ++y) {
    for (int x = 0; x < std::min(input_stride_w_, kernel_w_); ++x) {
      const int64_t h = TapsFrom(y, kernel_h_, input_stride_h_).count;
      const int64_t w = TapsFrom(x, kernel_w_, input_stride_w_).count;
      LargeVector<float>& part = parts_.emplace_back(kernels * h * w);
      StridedCopy({1, kernels, h, w, 1}, part.data(), {0, h * w, w, 1, 1},
                  weight_.get() + y * kernel_w_ + x,
                  {0, kernel, int64_t{input_stride_h_} * kernel_w_, input_stride_w_, 1});
    }
  }
  return ZEMConvolution::SyncParamToDev();
}

void SpreadConvolution::Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const {
  for (int y = 0; y < std::min(input_stride_h_, out.h); ++y) {
    const Taps rows = TapsOfWindow(y, kernel_h_, input_stride_h_);
    for (int x = 0; x < std::min(input_stride_w_, out.w); ++x) {
      const Taps columns = TapsOfWindow(x, kernel_w_, input_stride_w_);
      const Window window = {.c = in.c / group_,
                             .h = rows.count,
                             .w = columns.count,
                             .plane = in.plane_stride,
                             .row = input_stride_h_ * in.row_stride,
                             .column = input_stride_w_};
      const WindowGrid grid = {.h = WindowCount(out.h - y, 1, input_stride_h_),
                               .w = WindowCount(out.w - x, 1, input_stride_w_),
                               .src_row = input_stride_h_ * in.row_stride,
                               .src_column = input_stride_w_,
                               .dst_row = input_stride_h_ * out.row_stride,
                               .dst_column = input_stride_w_};
      // Under a stride larger than the kernel some windows find nothing, without channels all do.
      const bool empty = rows.count == 0 || columns.count == 0 || parts_.empty();
      // Follows the order in which SyncParamToDev fills parts_. For an empty part the number may
      // lie past the end, so `empty` must be asked before it is used.
      const int part = rows.first * std::min(input_stride_w_, kernel_w_) + columns.first;
      ZEMBuffFp32Proxy from = in;
      from.data += (y + rows.first) * in.row_stride + x + columns.first;
      ZEMBuffFp32Proxy to = out;
      to.data += y * out.row_stride + x;
      SumProductsByGroup(window, grid, empty ? nullptr : parts_[part].data(), from, to);
    }
  }
}

}  // namespace zem
