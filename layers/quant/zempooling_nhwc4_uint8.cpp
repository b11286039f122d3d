/*
 * Takes the maximum of each window directly on uint8 codes whose channels lie next to each other.
 * Forward turns down other kinds of pooling, has the output sized and splits its rows into bands;
 * PoolCodes then fills the rows of one band. Where the windows start depends on the final output
 * size, so the output must exist before TopOf and LeftOf are asked.
 */
#include "zem/layers/quant/zempooling_nhwc4_uint8.h"

#include <algorithm>

#include "layers/cpu/windows.h"
#include "layers/quant/codes.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPoolingNhwc4UInt8";

// Tells how far the first window starts before the input. If count is not what WindowCount gives,
// the start moves further out: size 6 without padding, kernel 3 and stride 2 leave a remainder of
// 1, so the result is 0 + 3 - 1 = 2.
int64_t Overhang(int64_t size, int pad_begin, int pad_end, int kernel, int stride, int count) {
  const int64_t bordered = size + pad_begin + pad_end;
  if (count == WindowCount(bordered, kernel, stride)) return pad_begin;
  return int64_t{pad_begin} + kernel - (bordered - kernel) % stride;
}

void KeepLarger(const uint8_t* codes, uint8_t* __restrict largest, int64_t count) {
  for (int64_t i = 0; i < count; ++i) largest[i] = std::max(largest[i], codes[i]);
}

}  // namespace

LogPlace ZEMPoolingNhwc4UInt8::log_place() const { return kTag; }

ZEMErrorCode_ ZEMPoolingNhwc4UInt8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                            Tensors& inputs, Tensors& outputs) {
  // This comes before any work on shapes, so an unsupported layer fails in a shape-only run too.
  if (pooling_type_ != kMax || global_pooling_) {
    ZEM_LOG_AT(kLogError, log_place(), "no uint8 codes for %s pooling, layer name:%s",
               global_pooling_ ? "global" : "average", name_.c_str());
    ZEM_LOG_AT(kLogError, log_place(),
               "poolling quantize only support max pooling/global poolling now");
    return ZEM_NOT_SUPPORTED;
  }
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckInput(inputs[0]->dim());
  if (code == ZEM_OK)
    code = GenerateOutputBlobDataForSameShape(rt, shape_only, ZEM_NHWC4_UINT8, inputs, outputs, in,
                                              out);
  if (code != ZEM_OK) ZEM_LOG_AT(kLogError, log_place(), "generate data failed, ret:%d", code);
  if (code != ZEM_OK || shape_only) return code;
  const ZEMBuffNhwc4UInt8Proxy to = Uint8View(*out);
  ForCodeRows(*rt, *this, to, [&](Band rows) { PoolCodes(Uint8View(*in), to, rows); });
  return ZEM_OK;
}

int64_t ZEMPoolingNhwc4UInt8::TopOf(const ZEMBuffProxy& in, const ZEMBuffProxy& out) const {
  return Overhang(in.h, pad_h_begin_, pad_h_end_, kernel_h_, stride_h_, out.h);
}

int64_t ZEMPoolingNhwc4UInt8::LeftOf(const ZEMBuffProxy& in, const ZEMBuffProxy& out) const {
  return Overhang(in.w, pad_w_begin_, pad_w_end_, kernel_w_, stride_w_, out.w);
}

void ZEMPoolingNhwc4UInt8::PoolCodes(const ZEMBuffNhwc4UInt8Proxy& in,
                                     const ZEMBuffNhwc4UInt8Proxy& out, Band rows) const {
  const int64_t top = TopOf(in, out);
  const int64_t left = LeftOf(in, out);
  // Whole pixels are compared, including any bytes behind the last channel.
  const int64_t pixel = out.pixel_stride;
  for (int b = 0; b < out.n; ++b) {
    for (int64_t oy = rows.first; oy < rows.end; ++oy) {
      uint8_t* row = out.data + b * out.batch_stride + oy * out.row_stride;
      // Zero is the smallest code, so it never wins against an input. A window that lies wholly in
      // the border stays 0.
      std::fill_n(row, out.row_stride, 0);
      const int64_t y0 = oy * stride_h_ - top;
      // Only rows inside the input are read: with top 1, stride 2, kernel 3 and 10 input rows,
      // output row 0 reads rows 0 and 1, and output row 5 only row 9.
      for (int64_t y = std::max<int64_t>(y0, 0); y < std::min<int64_t>(y0 + kernel_h_, in.h); ++y) {
        const uint8_t* source = in.data + b * in.batch_stride + y * in.row_stride;
        for (int64_t ox = 0; ox < out.w; ++ox) {
          const int64_t x0 = ox * stride_w_ - left;
          const int64_t end = std::min<int64_t>(x0 + kernel_w_, in.w);
          for (int64_t x = std::max<int64_t>(x0, 0); x < end; ++x)
            KeepLarger(source + x * pixel, row + ox * pixel, pixel);
        }
      }
    }
  }
}

}  // namespace zem
