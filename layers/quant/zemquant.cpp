/*
 * Turns float tensors into int8 or uint8 codes. Each Forward checks its scales, prepares the
 * output and then converts bands of rows in parallel. The ForwardMerged methods instead start from
 * rows that the layer before has not written yet; if they cannot use them, they have them written
 * and fall back on Forward. The int8 scale comes from the producer or, in dynamic mode, from the
 * values of each run.
 */
#include "zem/layers/quant/zemquant.h"

#include <cmath>

#include "layers/quant/code_rows.h"
#include "layers/quant/node_steps.h"
#include "zem/layers/cpu/zempadlayer.h"
#include "zem/layers/cpu/zempointwise.h"
#include "zem/layers/quant/zemquantize.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMQuant";

// Whether floats have the same codes before they get their border and after.
bool MayAddBorderToCodes(const BorderedRows& floats, const ZEMBlobDimension_& size, float scale) {
  // An infinite scale would turn a zero into NaN, so such scales are left to the plain Forward.
  return std::isfinite(scale) && !BorderMovesEnds(floats.left, floats.inside.w, size.w);
}

// Only the inside is quantised, and the border is then made from finished codes. The band counts
// rows of the bordered output, while the callback gets rows of the inside.
void QuantizeInside(const BorderedRows& floats, Band rows, const ZEMBuffInt8Proxy& to,
                    float scale) {
  for (int picture = 0; picture < to.n; ++picture) {
    MakeBorderedRows(floats.inside.h, floats.inside.w, floats.top, floats.left, rows.first,
                     RowsOf(to, picture, rows), [&](int row, const ZEMBuffInt8Proxy& codes) {
                       Quantize(RowsOf(floats.inside, picture, {row, row + codes.h}), codes, scale);
                     });
  }
}

}  // namespace

ZEMQuant::ZEMQuant() : MergeableLayer(typeid(ZEMQuant)) { is_int8_layer_ = true; }

// The table needs its one entry before the producer's scale can be written into it. Input and
// output share the scale, because codes made here stand for the same values as the floats.
ZEMErrorCode_ ZEMQuant::ParseLayerScale() {
  input_scale_.resize(1);
  const ZEMErrorCode_ code = GetProducerScale(0, input_scale_[0]);
  output_scale_ = input_scale_;
  return code == ZEM_OK ? ZEM_OK : NoProducer(*this, code, kTag);
}

ZEMErrorCode_ ZEMQuant::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                                Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  // In dynamic mode there is no scale to check yet; it is measured below.
  ZEMErrorCode_ code =
      shape_only || dynamic_quantization_ ? ZEM_OK : RequireInt8Scales(*this, 1, 0, kTag);
  if (code == ZEM_OK) code = PrepareNode(*this, rt, shape_only, inputs, outputs, in, out, kTag);
  if (code != ZEM_OK || shape_only) return code;
  // The measurement reads the whole input, so it has to end before the first band starts. It
  // replaces both scales on every run.
  if (dynamic_quantization_) {
    input_scale_.resize(1);
    code = StatisticsRange(inputs[0], input_scale_[0]);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "StatisticsRange failed, ret:%d", code);
      return code;
    }
    output_scale_ = input_scale_;
  }
  const ZEMBuffFp32Proxy from = Fp32View(*in);
  const ZEMBuffInt8Proxy to = Int8View(*out);
  ForCodeRows(*rt, *this, from,
              [&](Band rows) { Quantize(RowsOf(from, rows), RowsOf(to, rows), input_scale_[0]); });
  return ZEM_OK;
}

// A dynamic scale depends on all values of the tensor, so it cannot be known while rows are still
// arriving one band at a time.
bool ZEMQuant::may_take_rows() const {
  std::shared_ptr<ZEMLayer> producer;
  return !dynamic_quantization_ && FindProducer(0, producer) == ZEM_OK;
}

bool ZEMQuant::may_make_rows() const {
  std::shared_ptr<ZEMLayer> producer;
  if (!may_take_rows() || FindProducer(0, producer) != ZEM_OK) return false;
  const auto* const pad = dynamic_cast<const ZEMPadLayer*>(producer.get());
  // A padding layer qualifies only if it can take rows itself; any other producer has to be an
  // activation.
  return pad ? pad->may_take_rows() : dynamic_cast<ZEMActivationLayer*>(producer.get()) != nullptr;
}

ZEMErrorCode_ ZEMQuant::ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                                      Tensors& outputs, Merging& merging) {
  const auto* const codes = dynamic_cast<const DequantisedRows*>(merging.before);
  const auto* const floats = dynamic_cast<const BorderedRows*>(merging.before);
  // HasScales comes first because both branches read input_scale_[0]. Waiting codes are preferred
  // to bordered floats, and if there are neither, the condition fails and the fallback runs.
  if (!HasScales(input_scale_, 1) ||
      !(codes ? codes->QuantiseWith(input_scale_[0], false)
              : floats && MayAddBorderToCodes(*floats, inputs[0]->dim(), input_scale_[0]))) {
    // Forward reads the input tensor, so the waiting rows must be written into it first.
    WriteWaitingRows(*rt, default_thread_cnt_, merging.before, *inputs[0]);
    return Forward(rt, false, inputs, outputs);
  }
  std::shared_ptr<ZEMBuff> unwritten;
  std::shared_ptr<ZEMBuff> out;
  const ZEMErrorCode_ code = PrepareNode(*this, rt, false, inputs, outputs, unwritten, out, kTag);
  if (code != ZEM_OK) return code;
  if (floats) {
    const ZEMBuffInt8Proxy to = Int8View(*out);
    ForCodeRows(*rt, *this, to,
                [&](Band rows) { QuantizeInside(*floats, rows, to, input_scale_[0]); });
  } else if (merging.may_wait && merging.behind.empty()) {
    // No codes are written here: the prepared output stays unfilled, and the rows are handed on
    // for a later layer to use or write.
    merging.waiting = codes;
  } else {
    const ZEMBuffInt8Proxy to = Int8View(*out);
    WriteCodes(*rt, LightBands(*rt, *this, to), *codes, to);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMU8Quant::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                  Tensors& inputs, Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  ZEMErrorCode_ code = shape_only ? ZEM_OK : RequireUint8Scales(*this, 1, 0, kTag);
  if (code == ZEM_OK) code = PrepareNode(*this, rt, shape_only, inputs, outputs, in, out, kTag);
  if (code != ZEM_OK || shape_only) return code;
  const ZEMBuffNhwcFp32Proxy from = NhwcView(*in);
  const ZEMBuffNhwc4UInt8Proxy to = Uint8View(*out);
  ForPixelRows(*rt, *this, from, [&](Band rows) {
    StaticQuantizeToUInt8(RowsOf(from, rows), RowsOf(to, rows), input_uint8_zero_point_[0],
                          input_scale_[0]);
  });
  return ZEM_OK;
}

ZEMErrorCode_ ZEMQuant_NCHW_FP32_To_NHWC4_U8::Forward(std::shared_ptr<ZEMRTResource> rt,
                                                      bool shape_only, Tensors& inputs,
                                                      Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  ZEMErrorCode_ code = shape_only ? ZEM_OK : RequireUint8Scales(*this, 1, 0, kTag);
  if (code == ZEM_OK) code = PrepareNode(*this, rt, shape_only, inputs, outputs, in, out, kTag);
  if (code != ZEM_OK || shape_only) return code;
  const ZEMBuffFp32Proxy from = Fp32View(*in);
  const ZEMBuffNhwc4UInt8Proxy to = Uint8View(*out);
  ForCodeRows(*rt, *this, from, [&](Band rows) {
    // Here the scale is a step to divide by, not a factor as for int8: with scale 0.5 and zero
    // point 10, the value 3.0 becomes 3.0 / 0.5 + 10 = 16.
    StaticQuantize_NCHW_FP32_To_NHWC4_UInt8(RowsOf(from, rows), RowsOf(to, rows),
                                            input_uint8_zero_point_[0], input_scale_[0]);
  });
  return ZEM_OK;
}

ZEMErrorCode_ ZEMQuant_NCHW_FP32_To_NHWC4_U8::ForwardMerged(
    const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs, Tensors& outputs, Merging& merging) {
  const auto* const codes = dynamic_cast<const DequantisedPixels*>(merging.before);
  if (!codes || !HasUint8Scales(*this, 1, 0)) {
    WriteWaitingRows(*rt, default_thread_cnt_, merging.before, *inputs[0]);
    return Forward(rt, false, inputs, outputs);
  }
  std::shared_ptr<ZEMBuff> unwritten;
  std::shared_ptr<ZEMBuff> out;
  const ZEMErrorCode_ code = PrepareNode(*this, rt, false, inputs, outputs, unwritten, out, kTag);
  if (code != ZEM_OK) return code;
  const ZEMBuffNhwc4UInt8Proxy to = Uint8View(*out);
  // MakeCodes is given neither scale nor zero point, so both must be handed over before the bands
  // start.
  codes->QuantiseWith(input_scale_[0], input_uint8_zero_point_[0]);
  ForCodeRows(*rt, *this, to, [&](Band rows) { codes->MakeCodes(rows, to); });
  return ZEM_OK;
}

}  // namespace zem
