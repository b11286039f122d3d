/*
 * Shuffles pixels with a vector kernel for a group of 2, sharing rows among threads. For other
 * groups MoveAvx returns false with nothing written, which leaves the work to its caller.
 */
#include "zem/layers/avx/zempixelshuffle_avx.h"

#include "layers/avx/kernels/pixel_shuffle.h"
#include "layers/cpu/planes.h"

namespace zem {

LogPlace ZEMPixelShuffleAVX::log_place() const { return "zem.ZEMPixelShuffleAVX"; }

bool ZEMPixelShuffleAVX::MoveAvx(const Planes& in, const Planes& out) const {
  if (group_ != 2) return false;
  const ZEMBuffFp32Proxy from = Fp32View(in), to = Fp32View(out);
  const auto work = [&](Band rows) { PixelShuffle2AVX(from, to, rows); };
  ForLightRows(rt(), default_thread_cnt(), from, std::cref(work));
  return true;
}

}  // namespace zem
