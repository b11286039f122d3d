/*
 * Works through one row of positions at a time and uses `row` twice: first for the largest value
 * over the channels, then for the sum of the powers.
 */
#include "layers/cpu/softmax_channels.h"

#include <algorithm>
#include <cmath>

namespace zem {

void SoftmaxChannels(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, float* row) {
  if (out.c == 0) return;
  for (int b = 0; b < out.n; ++b) {
    for (int y = 0; y < out.h; ++y) {
      // All maxima must be there before the first power is written, as `out` may overwrite `in`.
      std::copy_n(in.row(b, 0, y), out.w, row);
      for (int ch = 1; ch < out.c; ++ch) {
        const float* x = in.row(b, ch, y);
        for (int i = 0; i < out.w; ++i) row[i] = std::max(row[i], x[i]);
      }
      // Without the largest one no exponential overflows.
      for (int ch = 0; ch < out.c; ++ch) {
        const float* x = in.row(b, ch, y);
        float* power = out.row(b, ch, y);
        for (int i = 0; i < out.w; ++i) power[i] = std::exp(x[i] - row[i]);
      }
      // For finite input each sum is at least 1, as the largest channel gives exp(0).
      std::copy_n(out.row(b, 0, y), out.w, row);
      for (int ch = 1; ch < out.c; ++ch) {
        const float* power = out.row(b, ch, y);
        for (int i = 0; i < out.w; ++i) row[i] += power[i];
      }
      for (int ch = 0; ch < out.c; ++ch) {
        float* power = out.row(b, ch, y);
        for (int i = 0; i < out.w; ++i) power[i] /= row[i];
      }
    }
  }
}

}  // namespace zem
