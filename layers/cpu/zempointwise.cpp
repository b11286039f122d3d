/*
 * Applies a derived layer's Row to each row, passing the channel number for parameters that vary
 * by channel.
 */
#include "zem/layers/cpu/zempointwise.h"

namespace zem {

void ZEMPointwiseLayer::Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch) {
      for (int y = 0; y < out.h; ++y) Row(in.row(b, ch, y), out.row(b, ch, y), out.w, ch);
    }
  }
}

}  // namespace zem
