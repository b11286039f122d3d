#include "layers/cpu/rows.h"

#include "core/bands.h"
#include "zem/core/zemtensor.h"

namespace zem {
namespace {

// Rows that a thread computes at a time: as many as leave its scratch memory in the second cache,
// and, where others may take some, not so many that nothing is left to take. But every piece reads
// all weights, which takes too long for fewer columns than the registers hold.
int RowsAtATime(const RowMaker& layer, int64_t pitch, int most, int bands) {
  constexpr double kMostWork = 600'000;
  const int64_t least = layer.RowScratch(layer.RowStep());
  const auto fits = [&](int rows) {
    return layer.RowScratch(rows) <= std::max(kRowScratch, least) &&
           (bands == 1 || rows * layer.RowWork() < kMostWork);
  };
  int rows = layer.RowStep();
  while (rows < most && (rows * pitch < kPointColumns || fits(2 * rows))) rows *= 2;
  return rows;
}

}  // namespace

void MakeAllRows(ZEMRTResource& rt, int threads, const RowMaker& layer,
                 const ZEMBuffFp32Proxy& out) {
  const int step = layer.RowStep();
  const int bands = BandsFor(layer.RowWork() * out.h * out.n, threads);
  const int most = ((out.h + bands - 1) / bands + step - 1) / step * step;
  const int rows = RowsAtATime(layer, out.row_stride, most, bands);
  const int pieces = (most + rows - 1) / rows;
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, layer.RowScratch(rows));
  ForPieces(rt, bands, pieces * out.n, [&](int band, int piece, int worker) {
    const Band own = PartOf({0, out.h}, step, band, bands);
    const int first = own.first + piece % pieces * rows;
    if (first >= own.end) return;
    ZEMBuffFp32Proxy part = out;
    part.n = 1;
    part.h = std::min(rows, own.end - first);
    part.data = out.row(piece / pieces, 0, first);
    layer.MakeRows(piece / pieces, first, part, scratch[worker]);
  });
}

void WriteWaitingRows(ZEMRTResource& rt, int threads, const WaitingRows* rows, ZEMTensor& tensor) {
  const auto* const floats = RowsAs<RowMaker>(rows);
  std::shared_ptr<ZEMBuff> buff;
  if (floats && tensor.GetDataBuff(ZEM_FP32, buff) == ZEM_OK)
    MakeAllRows(rt, threads, *floats, Fp32View(*buff));
}

ZEMBuffFp32Proxy RowsInScratch(float* scratch, int rows, const ZEMBuffFp32Proxy& whole) {
  // An odd number of cache lines, so that planes don't evict each other.
  const int64_t plane = ((rows * whole.row_stride + 15) / 16 | 1) * 16;
  return {{1, whole.c, rows, whole.w}, 8, whole.c * plane, plane, whole.row_stride, scratch};
}

int64_t FloatsOfRows(int rows, const ZEMBuffFp32Proxy& whole) {
  return RowsInScratch(nullptr, rows, whole).batch_stride + 16;  // loads may pass the last plane
}

}  // namespace zem
