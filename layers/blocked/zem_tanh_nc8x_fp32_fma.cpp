/*
 * Computes tanh on images in blocks of 8 lanes, with the rows shared out among threads.
 */
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"
#include "layers/blocked/in_blocks.h"
#include "zem/layers/blocked/nc8x_layers.h"

namespace zem {

LogPlace zem_tanh_nc8x_fp32_fma::log_place() const { return "zem.zem_tanh_nc8x_fp32_fma"; }

ZEMErrorCode_ zem_tanh_nc8x_fp32_fma::ComputeBlocks(ZEMRTResource& rt, const Buffs& in,
                                                    ZEMBuff& to) {
  const NC8xTensorDesc out = ImageOf<8>(to);
  ForImageRows(rt, default_thread_cnt_, out, [&](Band rows) {
    GetKernels<PointwiseKernels>().tanh(AsPlanes(ImageOf<8>(*in[0])), AsPlanes(out), rows);
    // Cleared band by band, so that a thread writes just the rows it has computed itself.
    ClearSpareLanes(out, rows);
  });
  return ZEM_OK;
}

}  // namespace zem
