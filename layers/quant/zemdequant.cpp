#include "zem/layers/quant/zemdequant.h"

#include "layers/quant/node_steps.h"
#include "zem/layers/quant/zemquantize.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMDequant";

void DequantizeRun(const ZEMBuffNhwc4UInt8Proxy& view, const uint8_t* codes, int64_t step,
                   float* __restrict out, int count) {
  const float scale = view.scale;
  const int zero = view.zero_point;
  for (int i = 0; i < count; ++i) out[i] = (codes[i * step] - zero) * scale;
}

}  // namespace

ZEMDequant::ZEMDequant() { is_int8_layer_ = true; }

ZEMErrorCode_ ZEMDequant::ParseLayerScale() {
  input_scale_.resize(1);
  const ZEMErrorCode_ code = GetProducerScale(0, input_scale_[0]);
  output_scale_ = input_scale_;
  return code == ZEM_OK ? ZEM_OK : NoProducer(*this, code, kTag);
}

ZEMErrorCode_ ZEMDequant::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                  Tensors& inputs, Tensors& outputs) {
  // The producer has just measured its scale. If there is none, the last scale serves.
  if (dynamic_quantization_ && !shape_only) ParseLayerScale();
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  ZEMErrorCode_ code = shape_only ? ZEM_OK : RequireInt8Scales(*this, 1, 0, kTag);
  if (code == ZEM_OK) code = PrepareNode(*this, rt, shape_only, inputs, outputs, in, out, kTag);
  if (code != ZEM_OK || shape_only) return code;
  return Dequantize(Int8View(*in), Fp32View(*out), input_scale_[0]);
}

ZEMErrorCode_ ZEMU8Dequant::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                    Tensors& inputs, Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  ZEMErrorCode_ code = shape_only ? ZEM_OK : RequireUint8Scales(*this, 0, 1, kTag);
  if (code == ZEM_OK) code = PrepareNode(*this, rt, shape_only, inputs, outputs, in, out, kTag);
  if (code != ZEM_OK || shape_only) return code;
  const ZEMBuffNhwc4UInt8Proxy codes =
      Uint8View(*in, output_scale_[0], output_uint8_zero_point_[0]);
  float* values = NhwcView(*out).data;
  for (int64_t i = 0; i < int64_t{codes.n} * codes.h * codes.w; ++i) {
    DequantizeRun(codes, codes.data + i * codes.pixel_stride, 1, values + i * codes.c, codes.c);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMDequant_NHWC4_U8_To_NCHW_FP32::Forward(std::shared_ptr<ZEMRTResource> rt,
                                                        bool shape_only, Tensors& inputs,
                                                        Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  ZEMErrorCode_ code = shape_only ? ZEM_OK : RequireUint8Scales(*this, 0, 1, kTag);
  if (code == ZEM_OK) code = PrepareNode(*this, rt, shape_only, inputs, outputs, in, out, kTag);
  if (code != ZEM_OK || shape_only) return code;
  const ZEMBuffNhwc4UInt8Proxy codes =
      Uint8View(*in, output_scale_[0], output_uint8_zero_point_[0]);
  const ZEMBuffFp32Proxy planes = Fp32View(*out);
  for (int b = 0; b < codes.n; ++b) {
    for (int y = 0; y < codes.h; ++y) {
      const uint8_t* row = codes.data + b * codes.batch_stride + y * codes.row_stride;
      for (int ch = 0; ch < codes.c; ++ch) {
        DequantizeRun(codes, row + ch, codes.pixel_stride, planes.row(b, ch, y), codes.w);
      }
    }
  }
  return ZEM_OK;
}

}  // namespace zem
