#include "zem/layers/quant/zembilinearupsample_int8.h"

#include "layers/avx/bilinear_tables.h"
#include "layers/quant/codes.h"
#include "net/open_buffs.h"
#include "zem/config/instruction_sets.h"
#include "zem/layers/quant/zemquantize.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMBilinearUpsampleINT8";

}  // namespace

ZEMBilinearUpsampleINT8::ZEMBilinearUpsampleINT8() : tables_(std::make_unique<BilinearTables>()) {}
ZEMBilinearUpsampleINT8::~ZEMBilinearUpsampleINT8() = default;

ZEMErrorCode_ ZEMBilinearUpsampleINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                               Tensors& inputs, Tensors& outputs) {
  ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckInputs(inputs);
  if (code != ZEM_OK) return code;
  if (shape_only || !UseAvx2()) {
    return ForwardInFp32(*this, rt, shape_only, inputs, outputs, kTag, [this] {
      Compute(fp32_inputs_, fp32_output_);
      return ZEM_OK;
    });
  }
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  code = PrepareInt8(*this, rt, false, inputs, outputs, kTag);
  if (code == ZEM_OK) code = OpenBuffs(ZEM_INT8, *inputs[0], *outputs[0], in, out, kTag);
  if (code == ZEM_OK) ComputeChannels(*rt, Int8View(*in), Int8View(*out));
  return code;
}

// The kernel that isn't fused has the plain layer's bits.
void ZEMBilinearUpsampleINT8::ComputeChannels(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                                              const ZEMBuffInt8Proxy& out) {
  const auto floats = [](const ZEMBuffInt8Proxy& codes, float* data) {
    const int64_t row = (int64_t{codes.w} + 7) / 8 * 8, plane = codes.h * row;
    return ZEMBuffFp32Proxy{{1, 1, codes.h, codes.w}, 8, plane, plane, row, data};
  };
  const ZEMBuffFp32Proxy image = floats(in, nullptr), result = floats(out, nullptr);
  tables_->Make(image, result, [this](int index, int in_size, int out_size) {
    return PlaceOf(index, in_size, out_size);
  });
  const int64_t in_floats = image.plane_stride + 16;  // loads may pass the end
  const int bands = LightBands(rt, *this, out);
  const ScratchPieces scratch =
      rt.GetSharedWorkSpace(bands, in_floats + result.plane_stride + 2 * result.row_stride);
  ForRows(rt, bands, out.h, [&](Band rows, int band) {
    const ZEMBuffFp32Proxy from = floats(in, scratch[band]);
    const ZEMBuffFp32Proxy to = floats(out, from.data + in_floats);
    const Band needed = {tables_->rows[rows.first].first, tables_->rows[rows.end - 1].second + 1};
    for (int plane = 0; plane < out.n * out.c; ++plane) {
      Dequantize(RowsOf(PlaneOf(in, plane), needed), RowsOf(from, needed), input_scale_[0]);
      SamplingKernels::kAvx.bilinear(from, to, rows, tables_->columns.data(), tables_->rows.data(),
                                     to.data + to.plane_stride);
      Quantize(RowsOf(to, rows), RowsOf(PlaneOf(out, plane), rows), output_scale_[0]);
    }
  });
}

}  // namespace zem
