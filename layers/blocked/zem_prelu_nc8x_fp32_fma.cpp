#include "layers/blocked/in_blocks.h"
#include "zem/layers/blocked/nc8x_layers.h"

namespace zem {

LogPlace zem_prelu_nc8x_fp32_fma::log_place() const { return "zem.zem_prelu_nc8x_fp32_fma"; }

// Which refuses too few slopes.
bool zem_prelu_nc8x_fp32_fma::LeavesToParent(const Tensors& inputs, const Tensors&) const {
  return CheckInput(inputs[0]->dim()) != ZEM_OK;
}

ZEMErrorCode_ zem_prelu_nc8x_fp32_fma::ComputeBlocks(ZEMRTResource& rt, const Buffs& in,
                                                     ZEMBuff& out) {
  ActivateInBands(rt, default_thread_cnt_, ImageOf<8>(*in[0]), ImageOf<8>(out),
                  Activation::Slopes(slope_data_.get(), num_slope_));
  return ZEM_OK;
}

}  // namespace zem
