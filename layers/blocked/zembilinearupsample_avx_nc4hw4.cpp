/*
 * Resizes images in blocks of 4 lanes: equal height and width need no interpolation and take a
 * threaded copy, while other sizes go to the parent's bilinear code.
 */
#include "layers/blocked/in_blocks.h"
#include "zem/layers/blocked/nc4hw4_layers.h"

namespace zem {

LogPlace ZEMBilinearUpsampleAVXNc4hw4::log_place() const { return "zem.BilinearUpsampleAVXNc4hw4"; }

ZEMErrorCode_ ZEMBilinearUpsampleAVXNc4hw4::ComputeBlocks(ZEMRTResource& rt, const Buffs& in,
                                                          ZEMBuff& out) {
  if (in[0]->h() != out.h() || in[0]->w() != out.w()) {
    return BlockedBilinear::ComputeBlocks(rt, in, out);
  }
  ActivateInBands(rt, default_thread_cnt_, ImageOf<4>(*in[0]), ImageOf<4>(out), {});  // a copy
  return ZEM_OK;
}

}  // namespace zem
