#include "zem/layers/avx/zempixelshuffle_avx.h"

#include "layers/avx/kernels/pixel_shuffle.h"
#include "layers/cpu/planes.h"

namespace zem {
namespace {

ZEMBuffFp32Proxy ViewOf(const Planes& planes) {
  ZEMBuffFp32Proxy view;
  view.n = planes.extents[kBatch];
  view.c = planes.extents[kChannel];
  view.h = planes.extents[kHeight];
  view.w = planes.extents[kWidth];
  view.batch_stride = planes.strides[kBatch];
  view.plane_stride = planes.strides[kChannel];
  view.row_stride = planes.strides[kHeight];
  view.data = reinterpret_cast<float*>(planes.data);
  return view;
}

}  // namespace

LogPlace ZEMPixelShuffleAVX::log_place() const { return "zem.ZEMPixelShuffleAVX"; }

bool ZEMPixelShuffleAVX::MoveAvx(const Planes& in, const Planes& out) const {
  if (group_ != 2) return false;
  const ZEMBuffFp32Proxy from = ViewOf(in), to = ViewOf(out);
  const auto work = [&](Band rows) { PixelShuffle2AVX(from, to, rows); };
  ForLightRows(rt(), default_thread_cnt(), from, std::cref(work));
  return true;
}

}  // namespace zem
