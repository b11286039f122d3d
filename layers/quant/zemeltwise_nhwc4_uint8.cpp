/*
 * Adds two uint8 tensors and rounds each sum to a code of the output. Forward checks the shapes
 * first and then, unless only shapes are wanted, the operator and the scales; it generates the
 * output, opens the buffers and lets AddCodes work on bands of rows. The inputs must agree in n, h
 * and w; they may differ in c only if one has a single channel, which is then added to each
 * channel of the other.
 */
#include "zem/layers/quant/zemeltwise_nhwc4_uint8.h"

#include <algorithm>

#include "layers/quant/codes.h"
#include "net/open_buffs.h"
#include "zem/layers/quant/rounding.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMEltwiseNhwc4UInt8";

}  // namespace

LogPlace ZEMEltwiseNhwc4UInt8::log_place() const { return kTag; }

ZEMErrorCode_ ZEMEltwiseNhwc4UInt8::CheckShapes(const Tensors& inputs) const {
  if (inputs.size() != 2) {
    ZEM_LOG_AT(kLogError, log_place(), "eltwise temporary support tensor with 2");
    return ZEM_NOT_SUPPORTED;
  }
  const ZEMBlobDimension_ a = inputs[0]->dim();
  const ZEMBlobDimension_ b = inputs[1]->dim();
  // Channel counts of 4 and 1 pass, since the smaller is 1, while 4 and 2 are refused.
  if (a.n == b.n && a.h == b.h && a.w == b.w && (a.c == b.c || std::min(a.c, b.c) == 1))
    return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "eltwise support broadcast with channel dim only");
  return ZEM_NOT_SUPPORTED;
}

ZEMErrorCode_ ZEMEltwiseNhwc4UInt8::CheckInputs(const Tensors& inputs) const {
  if (oper_type_ != kSum) {
    ZEM_LOG_AT(kLogError, log_place(), "eltwise layer support ADD Operator Only");
    return ZEM_NOT_SUPPORTED;
  }
  const ZEMErrorCode_ code = ZEMEltwise::CheckInputs(inputs);
  return code == ZEM_OK ? RequireUint8Scales(*this, 2, 1, log_place()) : code;
}

ZEMErrorCode_ ZEMEltwiseNhwc4UInt8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                            Tensors& inputs, Tensors& outputs) {
  ZEMErrorCode_ code = CheckShapes(inputs);
  if (code == ZEM_OK && !shape_only) code = CheckInputs(inputs);
  if (code != ZEM_OK) return code;
  code = GenerateBlobData(ZEM_NHWC4_UINT8, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) ZEM_LOG_AT(kLogError, log_place(), "gen data failed, ret:%d", code);
  if (code != ZEM_OK || shape_only) return code;

  std::shared_ptr<ZEMBuff> buff;
  ZEMBuffNhwc4UInt8Proxy in[2];
  for (int i = 0; i < 2; ++i) {
    code = OpenToRead(ZEM_NHWC4_UINT8, *inputs[i], buff, log_place());
    if (code != ZEM_OK) return code;
    // The coefficient is folded into the scale, so AddCodes needs no factor for it. With scale 0.5
    // and coefficient 2, one step of the code counts as 1.
    in[i] = Uint8View(*buff, input_scale_[i] * CoefficientOf(i), input_uint8_zero_point_[i]);
  }
  code = OpenToWrite(ZEM_NHWC4_UINT8, *outputs[0], buff, log_place());
  if (code != ZEM_OK) return code;
  // AddCodes can repeat a's channel but not b's, so the input with fewer channels must come first.
  // Scale and zero point move with the view, which leaves the sum as it was.
  if (in[1].c < in[0].c) std::swap(in[0], in[1]);
  const ZEMBuffNhwc4UInt8Proxy out =
      Uint8View(*buff, output_scale_[0], output_uint8_zero_point_[0]);
  ForPixelRows(*rt, *this, out, [&](Band rows) {
    AddCodes(RowsOf(in[0], rows), RowsOf(in[1], rows), RowsOf(out, rows));
  });
  return ZEM_OK;
}

void ZEMEltwiseNhwc4UInt8::AddCodes(const ZEMBuffNhwc4UInt8Proxy& a,
                                    const ZEMBuffNhwc4UInt8Proxy& b,
                                    const ZEMBuffNhwc4UInt8Proxy& out) {
  // Both codes become real values before they are added. With scales 0.5 for a, 0.25 for b and 0.5
  // for out, and zero points of 128, codes 130 and 132 give 1 + 1 = 2, and 128 + 2 / 0.5 = 132.
  const auto add = [a, b, out](int code_a, int code_b) {
    const float sum = (code_b - b.zero_point) * b.scale + (code_a - a.zero_point) * a.scale;
    return SaturateRoundToUInt8(out.zero_point + sum / out.scale);
  };
  const uint8_t* from_a = a.data;
  const uint8_t* from_b = b.data;
  uint8_t* __restrict to = out.data;
  // This counts whole rows with their padding. One index serves b and out, so b must have the
  // strides of out.
  const int64_t size = int64_t{out.n} * out.h * out.row_stride;
  const int64_t pixel = out.pixel_stride;
  if (a.c == b.c) {
    for (int64_t i = 0; i < size; ++i) to[i] = add(from_a[i], from_b[i]);
    return;
  }
  for (int64_t first = 0; first < size; first += pixel, from_a += 4) {
    const int code_a = *from_a;
    for (int64_t i = first; i < first + pixel; ++i) to[i] = add(code_a, from_b[i]);
  }
}

}  // namespace zem
