/*
 * Pads the top or the left of images in blocks of 8 lanes with what cache_ kept from the previous
 * call, once CheckBlocked has passed the parameters.
 */
#include "layers/blocked/in_blocks.h"
#include "layers/cpu/border.h"
#include "zem/layers/blocked/nc8x_layers.h"

namespace zem {

LogPlace zem_padlayer_nc8x_fp32_fma::log_place() const { return "zem.zem_padlayer_nc8x_fp32_fma"; }

void zem_padlayer_nc8x_fp32_fma::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "generate data for bot[0] failed, ret:%d", code);
}

ZEMErrorCode_ zem_padlayer_nc8x_fp32_fma::CheckBlocked(bool shape_only, const Tensors& inputs) {
  if (!continues_stream()) {
    return Failed("pad layer nc8x fp32 fma only support cache model", ZEM_NO_KERNEL);
  }
  // A row is handled as 8 floats a pixel, and that count must fit in 32 bits.
  const bool too_wide = int64_t{inputs[0]->w()} + left_ + right_ > INT32_MAX / 8;
  if (shape_only || ((top_ == 0 || left_ == 0) && !too_wide)) return ZEM_OK;
  return Failed("pad layer nc8x fp32 param error", ZEM_PARAM_FAILED);
}

ZEMErrorCode_ zem_padlayer_nc8x_fp32_fma::ComputeBlocks(ZEMRTResource&, const Buffs& in,
                                                        ZEMBuff& to) {
  const NC8xTensorDesc out = ImageOf<8>(to);
  // Columns are counted in floats here, so a left border of 2 pixels is 16 wide.
  FillFromStream(AsPlanes(ImageOf<8>(*in[0])), AsPlanes(out), top_, left_ * 8, cache_);
  ClearSpareLanes(out, {0, out.h});
  return ZEM_OK;
}

}  // namespace zem
