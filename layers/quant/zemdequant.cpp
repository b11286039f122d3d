#include "zem/layers/quant/zemdequant.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "layers/quant/code_rows.h"
#include "layers/quant/node_steps.h"
#include "zem/layers/quant/zemquantize.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMDequant";

// Row y of every plane. Four channels are read as words, so that several pixels are computed at a
// time.
void DequantizeRow(const ZEMBuffNhwc4UInt8Proxy& codes, const ZEMBuffFp32Proxy& planes, int b,
                   int y) {
  constexpr int kPiece = 128;
  const float scale = codes.scale;
  const int zero = codes.zero_point;
  const uint8_t* row = codes.data + b * codes.batch_stride + y * codes.row_stride;
  for (int first = 0; first < codes.c; first += 4) {
    for (int64_t left = 0; left < codes.w; left += kPiece) {
      const int count = static_cast<int>(std::min<int64_t>(kPiece, codes.w - left));
      uint32_t words[kPiece];
      for (int x = 0; x < count; ++x)
        std::memcpy(&words[x], row + (left + x) * codes.pixel_stride + first, 4);
      for (int i = 0; i < std::min(4, codes.c - first); ++i) {
        float* __restrict to = planes.row(b, first + i, y) + left;
        for (int x = 0; x < count; ++x)
          to[x] = (static_cast<int>(words[x] >> 8 * i & 255) - zero) * scale;
      }
    }
  }
}

}  // namespace

class ZEMDequant::Rows final : public DequantisedRows {
 public:
  Rows() = default;
  Rows(const ZEMBuffInt8Proxy& codes, float scale) : codes_(codes), scale_(scale) {}

  int RowStep() const override { return 1; }
  double RowWork() const override { return codes_.c / 8.0 * codes_.row_stride; }
  int64_t RowScratch(int) const override { return 0; }
  void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out, float*) const override {
    Dequantize(RowsOf(codes_, picture, {first, first + out.h}), out, scale_);
  }

  float scale() const override { return scale_; }
  void MakeCodes(int picture, int channel, int first, const ZEMBuffInt8Proxy& out,
                 uint8_t*) const override {
    ZEMBuffInt8Proxy codes = RowsOf(codes_, picture, {first, first + out.h});
    codes.data += channel * codes.plane_stride;
    codes.c = out.c;
    ForEachRowPair(codes, out,
                   [&](const int8_t* from, int8_t* to) { std::memcpy(to, from, out.w); });
  }

 private:
  ZEMBuffInt8Proxy codes_;
  float scale_ = 0;
};

ZEMDequant::ZEMDequant() : MergeableLayer(typeid(ZEMDequant)), rows_(std::make_unique<Rows>()) {
  is_int8_layer_ = true;
}

ZEMDequant::~ZEMDequant() = default;

ZEMErrorCode_ ZEMDequant::ParseLayerScale() {
  input_scale_.resize(1);
  const ZEMErrorCode_ code = GetProducerScale(0, input_scale_[0]);
  output_scale_ = input_scale_;
  return code == ZEM_OK ? ZEM_OK : NoProducer(*this, code, kTag);
}

ZEMErrorCode_ ZEMDequant::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                  Tensors& inputs, Tensors& outputs) {
  Merging alone;
  return Run(rt, shape_only, inputs, outputs, alone);
}

ZEMErrorCode_ ZEMDequant::ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                                        Tensors& outputs, Merging& merging) {
  return Run(rt, false, inputs, outputs, merging);
}

ZEMErrorCode_ ZEMDequant::Run(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only,
                              Tensors& inputs, Tensors& outputs, Merging& merging) {
  // The producer has just measured its scale. If there is none, the last scale serves.
  if (dynamic_quantization_ && !shape_only) ParseLayerScale();
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  ZEMErrorCode_ code = shape_only ? ZEM_OK : RequireInt8Scales(*this, 1, 0, kTag);
  if (code == ZEM_OK) code = PrepareNode(*this, rt, shape_only, inputs, outputs, in, out, kTag);
  if (code != ZEM_OK || shape_only) return code;
  const ZEMBuffInt8Proxy from = Int8View(*in);
  const ZEMBuffFp32Proxy to = Fp32View(*out);
  // Scales beyond these would lose codes on their way through floats.
  const float scale = std::abs(input_scale_[0]);
  if (merging.may_wait && merging.behind.empty() && scale > 1e-30f && scale < 1e30f) {
    *rows_ = {from, input_scale_[0]};
    merging.waiting = rows_.get();
    return ZEM_OK;
  }
  ForCodeRows(*rt, *this, from, [&](Band rows) {
    Dequantize(RowsOf(from, rows), RowsOf(to, rows), input_scale_[0]);
  });
  return ZEM_OK;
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
  ForPixelRows(*rt, *this, codes, [&](Band rows) {
    const int64_t end = int64_t{codes.n} * rows.end * codes.w;
    for (int64_t i = int64_t{rows.first} * codes.w; i < end; ++i) {
      const uint8_t* pixel = codes.data + i * codes.pixel_stride;
      float* __restrict to = values + i * codes.c;
      for (int ch = 0; ch < codes.c; ++ch) to[ch] = (pixel[ch] - codes.zero_point) * codes.scale;
    }
  });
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
  ForCodeRows(*rt, *this, codes, [&](Band rows) {
    for (int b = 0; b < codes.n; ++b) {
      for (int y = rows.first; y < rows.end; ++y) DequantizeRow(codes, planes, b, y);
    }
  });
  return ZEM_OK;
}

}  // namespace zem
