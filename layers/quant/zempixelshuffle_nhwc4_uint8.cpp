#include "zem/layers/quant/zempixelshuffle_nhwc4_uint8.h"

#include "core/strided_copy.h"
#include "layers/quant/codes.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPixelShuffleNhwc4UInt8";

}  // namespace

LogPlace ZEMPixelShuffleNhwc4UInt8::log_place() const { return kTag; }

ZEMErrorCode_ ZEMPixelShuffleNhwc4UInt8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                                 Tensors& inputs, Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  const ZEMErrorCode_ code =
      GenerateOutputBlobDataForSameShape(rt, shape_only, ZEM_NHWC4_UINT8, inputs, outputs, in, out);
  if (code != ZEM_OK)
    ZEM_LOG_AT(kLogError, log_place(), "generate bot data failed, layer_name:%s", name_.c_str());
  // A shape-only run ends here, before the buffers are turned into views.
  if (code != ZEM_OK || shape_only) return code;
  const ZEMBuffNhwc4UInt8Proxy from = Uint8View(*in), to = Uint8View(*out);
  ForCodeRows(*rt, *this, from, [&](Band rows) {
    // Each input row becomes group_ output rows, so bands never share an output row: with a group
    // of 2, input rows 3 to 5 fill output rows 6 to 10.
    const Band written = {group_ * rows.first, group_ * rows.end};
    for (int picture = 0; picture < from.n; ++picture)
      ShuffleCodes(RowsOf(from, picture, rows), RowsOf(to, picture, written));
  });
  return ZEM_OK;
}

// Input channel c * r * r + i * r + j goes to output channel c, i rows down and j columns right in
// the block of its pixel. With r = 2, channel 7 = 1 * 4 + 1 * 2 + 1 lands in channel 1 at the
// lower right.
void ZEMPixelShuffleNhwc4UInt8::ShuffleCodes(const ZEMBuffNhwc4UInt8Proxy& in,
                                             const ZEMBuffNhwc4UInt8Proxy& out) {
  const int64_t r = group_;
  // The rows of all batches follow each other. Columns go innermost: there are often few channels.
  StridedCopy({int64_t{in.n} * in.h, r, r, out.c, in.w}, out.data,
              {r * out.row_stride, out.row_stride, out.pixel_stride, 1, r * out.pixel_stride},
              in.data, {in.row_stride, r, 1, r * r, in.pixel_stride});
}

}  // namespace zem
