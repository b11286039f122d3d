/*
 * Normalises sets of rows, with whole sets shared among threads so that no set is split between
 * two bands. It describes the image to the kernel in as few and as long rows as the padding
 * allows.
 */
#include "zem/layers/avx/zemnorm_avx.h"

#include "core/bands.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/norms.h"

namespace zem {

void NormaliseAvx(ZEMRTResource& rt, int threads, int64_t rows_per_set, float eps,
                  const ZEMNormLayer::Learned& learned, const ZEMBuffFp32Proxy& in,
                  const ZEMBuffFp32Proxy& out) {
  const int64_t rows = int64_t{in.n} * in.c * in.h;
  // Has to come before the join below, which divides by in.h.
  if (rows == 0 || in.w == 0) return;
  // Rows without padding are joined: a plane's, or just one.
  const int joined = in.w == in.row_stride && rows_per_set % in.h == 0 ? in.h : 1;
  // With planes of 4 rows of 10, no padding and 4 rows in a set, joined is 4: the kernel sees one
  // row of 40 for each set and for each channel.
  const NormSets sets = {.in = in.data,
                         .out = out.data,
                         .width = int64_t{in.w} * joined,
                         .row_stride = in.row_stride * joined,
                         .rows_per_set = rows_per_set / joined,
                         .rows_per_channel = in.h / joined,
                         .channels = in.c,
                         .eps = eps,
                         .factors = learned.factors,
                         .addends = learned.addends,
                         .by_position = learned.by_position};
  const int64_t count = rows / rows_per_set;
  const int bands = BandsFor(rows * in.row_stride / 8.0, count > 1 ? threads : 1, kLeastLightWork);
  const auto normalise = GetKernels<NormKernels>().normalise;
  // Ten sets in 4 bands begin at 0, 2, 5 and 7, so bands meet without gaps.
  ForBands(rt, bands,
           [&](int band) { normalise(sets, count * band / bands, count * (band + 1) / bands); });
}

}  // namespace zem
