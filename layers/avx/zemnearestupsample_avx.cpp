/*
 * Upsamples by repeating pixels, either directly on blocked images or on plain planes. Forward
 * gives inputs that stay in blocks to the kernel of their lane count and hands the others to the
 * inherited Forward. Move works on planes, where the vector kernel serves a width factor of 2 and
 * the base class does the rest.
 */
#include "zem/layers/avx/zemnearestupsample_avx.h"

#include "core/bands.h"
#include "layers/avx/kernels/arithmetic.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/blocked/in_blocks.h"
#include "layers/cpu/planes.h"

namespace zem {

ZEMErrorCode_ ZEMNearestUpsampleAVX::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                             Tensors& inputs, Tensors& outputs) {
  if (!StaysInBlocks(*inputs[0])) return WithResource::Forward(rt, shape_only, inputs, outputs);
  std::shared_ptr<ZEMBuff> from;
  std::shared_ptr<ZEMBuff> to;
  const ZEMErrorCode_ code =
      GenerateOutputBlobDataForSameShape(rt, shape_only, followed_type_, inputs, outputs, from, to);
  if (code != ZEM_OK || shape_only) return code;
  WithLanes(followed_type_, [&]<int kLanes>() {
    const BlockedImage<kLanes> in = ImageOf<kLanes>(*from), out = ImageOf<kLanes>(*to);
    ForImageRows(*rt, default_thread_cnt_, out, [&](Band rows) {
      BlockedKernels<kLanes>::Get().nearest(in, out, rows, stride_h_, stride_w_);
    });
  });
  return ZEM_OK;
}

void ZEMNearestUpsampleAVX::Move(const Planes& in, const Planes& out) const {
  if (!UseAvx2()) return ZEMNearestUpsample::Move(in, out);
  const auto [n, c, h, w] = out.extents;
  const int bands = BandsFor(n * c * h * w / 8.0, default_thread_cnt_, kLeastLightWork);
  // Bands are cut over input rows, so the stride_h_ copies of a row all fall to one band. With a
  // stride of 2, input rows 3 to 5 fill output rows 6 to 11.
  ForRows(rt(), bands, in.extents[kHeight], [&](Band rows, int) {
    const Planes from = in.Part(kHeight, rows.first, rows.size());
    const Planes to = out.Part(kHeight, rows.first * stride_h_, rows.size() * stride_h_);
    if (stride_w_ != 2) return ZEMNearestUpsample::Move(from, to);
    GetKernels<ArithmeticKernels>().double_width(Fp32View(from), Fp32View(to), stride_h_);
  });
}

}  // namespace zem
