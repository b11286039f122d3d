/*
 * Pools blocked pictures with the kernel for the lane count of the running mode. The outputs are
 * shaped first, then both buffers are opened, and at last the output's rows are shared out in
 * bands among threads. A call for shapes alone ends before any buffer is opened.
 */
#include <algorithm>

#include "layers/blocked/in_blocks.h"
#include "net/open_buffs.h"
#include "zem/layers/cpu/zempooling.h"

namespace zem {

ZEMErrorCode_ ZEMPooling::PoolInBlocks(ZEMDataType_ type, const std::shared_ptr<ZEMRTResource>& rt,
                                       bool shape_only, Tensors& inputs, Tensors& outputs,
                                       LogPlace place) {
  const ZEMBlobDimension_ dim = inputs[0]->dim();
  // A call for shapes alone skips the check of the input and goes straight to shaping the outputs.
  ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckInput(dim);
  if (code == ZEM_OK) code = GenerateBlobData(type, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, place, "generate data failed, ret:%d", code);
    return code;
  }
  if (shape_only) return ZEM_OK;
  std::shared_ptr<ZEMBuff> from;
  std::shared_ptr<ZEMBuff> to;
  code = OpenBuffs(type, *inputs[0], *outputs[0], from, to, place);
  if (code != ZEM_OK) return code;

  // Global pooling is one window as large as the picture, with stride 1 and no padding, so the
  // configured kernel, strides and pads are ignored.
  PoolAxis down = {dim.h, 1, 0, dim.h}, across = {dim.w, 1, 0, dim.w};
  if (!global_pooling_) {
    down = {kernel_h_, stride_h_, pad_h_begin_, Rows(dim).bordered};
    across = {kernel_w_, stride_w_, pad_w_begin_, Columns(dim).bordered};
  }
  WithLanes(type, [&]<int kLanes>() {
    const BlockedImage<kLanes> in = ImageOf<kLanes>(*from), out = ImageOf<kLanes>(*to);
    // An output of a single row can't be divided, so it gets one band whatever the thread count.
    const int bands = out.h > 1 ? LightBands(in, default_thread_cnt_) : 1;
    ForRows(*rt, bands, out.h, [&](Band rows, int) {
      // The pooling type is used directly as an index, so its values have to keep the order of the
      // kernels in pool.
      BlockedKernels<kLanes>::Get().pool[pooling_type_](in, out, rows, down, across);
    });
  });
  return ZEM_OK;
}

}  // namespace zem
