/*
 * Resizes pictures bilinearly in bands of rows on several threads. ComputeAvx first fills the
 * tables of columns and rows through PlaceOf, then each band reads them and works in its own piece
 * of scratch memory, two output rows long.
 */
#include "zem/layers/avx/zembilinearupsample_avx.h"

#include "core/bands.h"
#include "layers/avx/bilinear_tables.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "zem/core/zemrtresource.h"

namespace zem {

ZEMBilinearUpsampleAVX::ZEMBilinearUpsampleAVX() : tables_(std::make_unique<BilinearTables>()) {}
ZEMBilinearUpsampleAVX::~ZEMBilinearUpsampleAVX() = default;

LogPlace ZEMBilinearUpsampleAVX::log_place() const { return "zem.ZEMBilinearUpsampleAVX"; }

ZEMBilinearUpsample::Place ZEMBilinearUpsampleAVX::PlaceOf(int index, int in_size,
                                                           int out_size) const {
  if (out_size > 1 || align_corners_ || !UseAvx2()) {
    return ZEMBilinearUpsample::PlaceOf(index, in_size, out_size);
  }
  // A single output pixel is taken from the middle of the input: 4 pixels give 1 and 2 with a
  // weight of 0.5, 5 give pixel 2 alone.
  return {(in_size - 1) / 2, in_size / 2, in_size % 2 == 0 ? 0.5f : 0.0f};
}

void ZEMBilinearUpsampleAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                        const ZEMBuffFp32Proxy& out) {
  tables_->Make(in[0], out, [this](int index, int in_size, int out_size) {
    return PlaceOf(index, in_size, out_size);
  });
  const double vectors = out.plane_stride / 8.0 * out.c * out.n;
  const int bands = BandsFor(vectors, default_thread_cnt_, kLeastLightWork);
  const ScratchPieces scratch = rt().GetSharedWorkSpace(bands, 2 * out.row_stride);
  // Kernels with fused operations are chosen only where may_fuse() allows them.
  const auto bilinear =
      (may_fuse() ? GetKernels<SamplingKernels>() : SamplingKernels::kAvx).bilinear;
  ForRows(rt(), bands, out.h, [&](Band rows, int band) {
    bilinear(in[0], out, rows, tables_->columns.data(), tables_->rows.data(), scratch[band]);
  });
}

}  // namespace zem
