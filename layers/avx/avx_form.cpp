/*
 * Shares light work over an output's rows among threads, measuring it in vectors of eight floats
 * over all planes.
 */
#include "zem/layers/avx/avx_form.h"

#include "core/bands.h"

namespace zem {

void ForLightRows(ZEMRTResource& rt, int threads, const ZEMBuffFp32Proxy& out,
                  const std::function<void(Band rows)>& work) {
  const double vectors = out.plane_stride / 8.0 * out.c * out.n;
  ForRows(rt, BandsFor(vectors, threads, kLeastLightWork), out.h,
          [&](Band rows, int) { work(rows); });
}

}  // namespace zem
