/*
 * Copies one input's planes into their place in the joined output, sharing bands of rows among
 * threads; without AVX2 the base class copies.
 */
#include "zem/layers/avx/zemconcat_avx.h"

#include "core/bands.h"
#include "layers/cpu/planes.h"
#include "zem/config/instruction_sets.h"

namespace zem {

void ZEMConcatAVX::Copy(ZEMRTResource& rt, const Planes& to, const Planes& from) const {
  if (!UseAvx2()) return ZEMConcat::Copy(rt, to, from);
  const auto [n, c, h, w] = to.extents;
  // Eight floats count as one unit of work: 1x4x100x200 gives 10000.
  const int bands = BandsFor(n * c * h * w / 8.0, default_thread_cnt_, kLeastLightWork);
  ForRows(rt, bands, h, [&](Band rows, int) {
    CopyPlanes(to.Part(kHeight, rows.first, rows.size()),
               from.Part(kHeight, rows.first, rows.size()));
  });
}

}  // namespace zem
