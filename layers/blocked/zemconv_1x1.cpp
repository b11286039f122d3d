/*
 * Runs 1x1 convolutions as one matrix product over the pixels of a picture. Prepare must accept
 * the input first, because Run treats output pixel i as made from input pixel i alone.
 */
#include "layers/blocked/conv_executor.h"

namespace zem {

ZEMErrorCode_ Conv1x1Executor::Prepare(const ZEMBlobDimension_& input) {
  const ConvolutionParams& p = *conv_param_;
  if (input.n == 1 && p.pad_x == 0 && p.pad_y == 0 && p.stride_w == 1 && p.stride_h == 1) {
    return ZEM_OK;
  }
  ZEM_LOG(kLogInfo, "zem.Conv1x1Executor",
          "1x1 convolution with stride, padding or several images is not supported");
  return ZEM_NOT_SUPPORTED;
}

void Conv1x1Executor::Run(ZEMRTResource& rt, int threads, ZEMBuff& from, ZEMBuff& to) {
  // Input in planes or with groups can't be multiplied as it lies, so the parent gathers it into
  // tiles.
  if (from.data_type() == ZEM_FP32 || conv_param_->group > 1) {
    return ConvTileExecutor::Run(rt, threads, from, to);
  }
  NeedWeight();
  const Image in = ImageOf<4>(from), out = ImageOf<4>(to);
  const int pixels = out.h * out.w;
  const PostClampParams post = GetPostClampParams();
  const PackedMatrixPlan plan({in.data, {in.blocks(), pixels, 4}}, packed_weight(), in.c,
                              {out.data, {out.blocks(), pixels, 4}}, padded_bias_.data(),
                              post.data());
  // Remembers the pixel count, so the estimate is repeated only when the size changes.
  if (std::exchange(planned_pixels_, pixels) != pixels) plan.LogIfSplitPays();

  const int bands = BandsOf(out, threads), piece = 4 * TilePixels();
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, int64_t{in.c} * TilePixels());
  ForBands(rt, bands, [&](int band) {
    const Band own = PartOf({0, pixels}, PackedMatrixPlan::kPixelStep, band, bands);
    for (Band next = {own.first, own.first}; next.end < own.end;) {
      // With tiles of 20 pixels a piece is 80, and a band of 100 runs as 80 and 20, each finished
      // right after its product.
      next = {next.end, next.end + std::min(piece, own.end - next.end)};
      plan.Run(next, scratch[band]);
      FinishPixels(out, next);
    }
  });
}

}  // namespace zem
