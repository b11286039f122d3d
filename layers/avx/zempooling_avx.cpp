/*
 * Pools float planes with vector kernels, over whole planes or under a moving window, and goes to
 * the base class where AVX2 isn't to be used. Both methods first have PreparePooling provide the
 * buffers, and stop there on failure or when just the shapes are wanted. The windowed one then
 * describes the borders, gets scratch for each band, and shares the work by rows or by channels.
 */
#include "zem/layers/avx/zempooling_avx.h"

#include <new>

#include "core/bands.h"
#include "layers/avx/conv_state.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/means.h"
#include "layers/avx/kernels/pooling.h"

namespace zem {

LogPlace ZEMPoolingAVX::log_place() const { return "zem.ZEMPoolingAVX"; }

ZEMErrorCode_ ZEMPoolingAVX::PoolingGlobal(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                           Tensors& inputs, Tensors& outputs) {
  if (!UseAvx2()) return ZEMPooling::PoolingGlobal(rt, shape_only, inputs, outputs);
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  const ZEMErrorCode_ code =
      PreparePooling(rt, shape_only, inputs, outputs, in_buff, out_buff, log_place());
  if (code != ZEM_OK || shape_only) return code;

  const ZEMBuffFp32Proxy in = Fp32View(*in_buff);
  const ZEMBuffFp32Proxy out = Fp32View(*out_buff);
  // The kernel of means keeps the digits of long sums, at twice the cost for planes of 7x7.
  constexpr int kLongSum = 1024;
  // A plane stride of exactly 1024 still takes the pooling kernel, as does a maximum of any size.
  if (pooling_type_ == kAverage && in.plane_stride > kLongSum) {
    GetKernels<MeanKernels>().over_planes(in, out);
  } else {
    PoolingGlobalKernelAVX(pooling_type_ == kAverage, in, out);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPoolingAVX::PoolingCommon(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                           Tensors& inputs, Tensors& outputs) try {
  if (!UseAvx2()) return ZEMPooling::PoolingCommon(rt, shape_only, inputs, outputs);
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  // The borders are left out of the input buffer, so the kernel has to learn their widths from
  // `borders` below.
  const ZEMErrorCode_ code = PreparePooling(rt, shape_only, inputs, outputs, in_buff, out_buff,
                                            log_place(), Borders::kLeftOut);
  if (code != ZEM_OK || shape_only) return code;

  const ZEMBuffFp32Proxy in = Fp32View(*in_buff);
  const ZEMBuffFp32Proxy out = Fp32View(*out_buff);
  const PoolingKernelParam param = {pooling_type_ == kAverage, kernel_w_, kernel_h_, stride_w_,
                                    stride_h_};
  // Where there is a border at the end, or nothing but border, it is the border that is repeated.
  const auto repeats = [](const Axis& axis, int size, int pad_end) {
    return axis.extended > axis.bordered && size > 0 && pad_end == 0;
  };
  const ZEMBlobDimension_ size = inputs[0]->dim();
  const PoolingBorders borders = {pad_w_begin_, pad_h_begin_,
                                  repeats(Columns(size), size.w, pad_w_end_),
                                  repeats(Rows(size), size.h, pad_h_end_)};
  const double vectors = in.plane_stride / 8.0 * in.c * in.n;
  const int bands = BandsFor(vectors, default_thread_cnt_, kLeastLightWork);
  // Bands may run at the same time, so each gets a piece of its own. A failed allocation ends in
  // the handler at the bottom.
  const ScratchPieces scratch =
      rt->GetSharedWorkSpace(bands, PoolingScratch(param, borders, in, out));
  if (!SharedByChannels(out, default_thread_cnt_)) {
    // Each band makes its output rows for all channels and pictures.
    ForRows(*rt, bands, out.h, [&](Band rows, int band) {
      PoolingCommonKernelAVX(param, borders, in, out, rows, scratch[band]);
    });
    return ZEM_OK;
  }
  ForBands(*rt, bands, [&](int band) {
    const Band channels = PartOf({0, out.c}, kChannelStep, band, bands);
    ZEMBuffFp32Proxy from = in, to = out;
    // A run of channels lies together within one picture but not across pictures. So each call
    // sees a single picture with this band's channels alone, and the data pointers move on to the
    // next picture in the loop.
    from.n = to.n = 1;
    from.c = to.c = channels.size();
    for (int picture = 0; picture < out.n; ++picture) {
      from.data = in.plane(picture, channels.first);
      to.data = out.plane(picture, channels.first);
      // The split is over channels, so the band makes all the output rows, and its scratch is used
      // again for each picture.
      PoolingCommonKernelAVX(param, borders, from, to, {0, out.h}, scratch[band]);
    }
  });
  return ZEM_OK;
} catch (const std::bad_alloc&) {
  ZEM_LOG_AT(kLogError, log_place(), "no memory for scratch, layer name:%s", name_.c_str());
  return ZEM_ALLOC_FAILED;
}

}  // namespace zem
