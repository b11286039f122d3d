#include "zem/layers/avx/zembilinearupsample_avx.h"

#include <algorithm>

#include "core/bands.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/sampling.h"
#include "zem/core/zemrtresource.h"

namespace zem {

ZEMBilinearUpsampleAVX::ZEMBilinearUpsampleAVX() = default;
ZEMBilinearUpsampleAVX::~ZEMBilinearUpsampleAVX() = default;

LogPlace ZEMBilinearUpsampleAVX::log_place() const { return "zem.ZEMBilinearUpsampleAVX"; }

ZEMBilinearUpsample::Place ZEMBilinearUpsampleAVX::PlaceOf(int index, int in_size,
                                                           int out_size) const {
  if (out_size > 1 || align_corners_ || !UseAvx2()) {
    return ZEMBilinearUpsample::PlaceOf(index, in_size, out_size);
  }
  return {(in_size - 1) / 2, in_size / 2, in_size % 2 == 0 ? 0.5f : 0.0f};
}

void ZEMBilinearUpsampleAVX::MakeTables(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
  const int last_start = static_cast<int>(std::max<int64_t>(in.row_stride - 16, 0));
  column_table_.resize((out.w + int64_t{7}) / 8);
  int64_t x = 0;
  for (BilinearColumns& eight : column_table_) {
    for (int lane = 0; lane < 8; ++lane, ++x) {
      const Place place = PlaceOf(std::min<int64_t>(x, out.w - 1), in.w, out.w);
      if (lane == 0) eight.start = std::min(place.first, last_start);
      eight.first[lane] = place.first - eight.start;
      eight.second[lane] = place.second - eight.start;
      eight.part[lane] = place.part;
    }
  }
  row_table_.resize(out.h);
  for (int y = 0; y < out.h; ++y) {
    const Place place = PlaceOf(y, in.h, out.h);
    row_table_[y] = {place.first, place.second, place.part};
  }
}

void ZEMBilinearUpsampleAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                        const ZEMBuffFp32Proxy& out) {
  MakeTables(in[0], out);
  const double vectors = out.plane_stride / 8.0 * out.c * out.n;
  const int bands = BandsFor(vectors, default_thread_cnt_, kLeastLightWork);
  const ScratchPieces scratch = rt().GetSharedWorkSpace(bands, 2 * out.row_stride);
  const auto bilinear = GetKernels<SamplingKernels>().bilinear;
  ForRows(rt(), bands, out.h, [&](Band rows, int band) {
    bilinear(in[0], out, rows, column_table_.data(), row_table_.data(), scratch[band]);
  });
}

}  // namespace zem
