/*
 * Hands bands of rows to an AVX kernel that gets a table of cosines and the layer's key, and
 * builds such a table for all layers to share.
 */
#include "zem/layers/avx/zemckuvdistance_avx.h"

#include <array>
#include <cmath>

#include "layers/avx/kernels/effects.h"
#include "layers/cpu/effect_rows.h"

namespace zem {

LogPlace ZEMCKUVDistanceAVX::log_place() const { return "zem.ZEMCKUVDistanceAVX"; }

const float* ZEMCKUVDistanceAVX::SharedCosTable() {
  // Filled once, at the first call, even if threads meet here. Entry i is the cosine of i - 360
  // degrees, so entry 360 is 1 and negative angles have their place too.
  static const auto table = [] {
    std::array<float, kCosTableSize> cosines;
    for (int i = 0; i < kCosTableSize; ++i) cosines[i] = std::cos((i - 360) * kRadiansPerDegree);
    return cosines;
  }();
  return table.data();
}

void ZEMCKUVDistanceAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                    const ZEMBuffFp32Proxy& out, Band rows) const {
  CKUVDistanceKernelAVX(get_cos_table(), key(), in[0], out, rows);
}

}  // namespace zem
