// Takes int8 layers through floats and back, and maps codes through tables. EnterFp32 prepares the
// output, lays float shadows of the tensors into the shared workspace and dequantizes the inputs;
// once the layer has computed there, LeaveFp32 quantizes the shadow of the first output. CodeTable
// is a separate tool: Fill makes the table and finds out whether it merely clamps, and MapRows
// picks its route by that.
#define ZEM_LOG_FILE "zembilinearupsample_int8"

#include "zem/layers/quant/zemlayer_int8.h"

#include <algorithm>

#include "layers/avx/kernels/byte_layers.h"
#include "layers/quant/codes.h"
#include "zem/config/instruction_sets.h"
#include "zem/core/zemrtresource.h"
#include "zem/layers/quant/zemquantize.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLayerINT8";

// Gives the floats that it takes: whole cache lines, with what kernels may read behind a buffer.
int64_t SizeShadow(const ZEMTensor& tensor, ZEMBuffFp32Proxy& shadow) {
  shadow = {{tensor.n(), tensor.c(), tensor.h(), tensor.w()}};
  ZEMBuff::MemRequirementInfo info;
  ZEMBuffFp32::CalcRequirement(shadow.n, shadow.c, shadow.h, shadow.w, info);
  shadow.batch_stride = info.batch_elements;
  shadow.plane_stride = info.first_stride;
  shadow.row_stride = info.second_stride;
  // A size of 100 bytes gives (100 + 63) / 64 = 2 lines of 16 floats each, so 32 floats.
  return (info.total_bytes + 63) / 64 * 16;
}

}  // namespace

void ZEMLayerINT8::GenerateFp32Data(ZEMRTResource& rt, const ZEMLayer::Tensors& inputs,
                                    const ZEMLayer::Tensors& outputs) {
  fp32_inputs_.resize(inputs.size());
  const int64_t output_floats = SizeShadow(*outputs[0], fp32_output_);
  int64_t floats = output_floats;
  // This pass only adds up the sizes, because the data pointers can't be set before the whole
  // block is there.
  for (size_t i = 0; i < inputs.size(); ++i) floats += SizeShadow(*inputs[i], fp32_inputs_[i]);
  // One request covers all shadows, with the output first and the inputs behind it in order.
  fp32_output_.data = static_cast<float*>(rt.GetSharedWorkSpace(floats * sizeof(float)));
  float* next = fp32_output_.data + output_floats;
  for (size_t i = 0; i < inputs.size(); ++i) {
    // From here on floats holds the size of one input, no longer the total.
    floats = SizeShadow(*inputs[i], fp32_inputs_[i]);
    fp32_inputs_[i].data = next;
    next += floats;
  }
}

ZEMErrorCode_ ZEMLayerINT8::DequantizeInputs(ZEMRTResource& rt, const ZEMLayer& layer,
                                             const ZEMLayer::Tensors& inputs) {
  // The count comes from fp32_inputs_, so GenerateFp32Data must have run for these same inputs.
  for (size_t i = 0; i < fp32_inputs_.size(); ++i) {
    std::shared_ptr<ZEMBuff> buff;
    const ZEMErrorCode_ code = inputs[i]->GetDataBuff2Read(ZEM_INT8, buff);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "gen buff to read failed, ret:%d", code);
      return code;
    }
    const ZEMBuffInt8Proxy codes = Int8View(*buff);
    ForCodeRows(rt, layer, codes, [&](Band rows) {
      Dequantize(RowsOf(codes, rows), RowsOf(fp32_inputs_[i], rows), layer.input_scale()[i]);
    });
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayerINT8::QuantizeOutputs(ZEMRTResource& rt, const ZEMLayer& layer,
                                            const ZEMLayer::Tensors& outputs) {
  std::shared_ptr<ZEMBuff> buff;
  const ZEMErrorCode_ code = outputs[0]->GetDataBuff2Write(ZEM_INT8, buff);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "gen buff to write failed, ret:%d", code);
    return code;
  }
  const ZEMBuffInt8Proxy codes = Int8View(*buff);
  ForCodeRows(rt, layer, codes, [&](Band rows) {
    Quantize(RowsOf(fp32_output_, rows), RowsOf(codes, rows), layer.output_scale()[0]);
  });
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayerINT8::PrepareInt8(ZEMLayer& layer, const std::shared_ptr<ZEMRTResource>& rt,
                                        bool shape_only, ZEMLayer::Tensors& inputs,
                                        ZEMLayer::Tensors& outputs, const LogPlace& place) {
  // The scales are checked only when data will be computed, so shapes can be asked for without
  // them.
  ZEMErrorCode_ code = shape_only ? ZEM_OK : RequireInt8Scales(layer, inputs.size(), 1, place);
  if (code != ZEM_OK) return code;
  code = layer.GenerateBlobData(ZEM_INT8, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) ZEM_LOG_AT(kLogError, place, "gen data failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMLayerINT8::EnterFp32(ZEMLayer& layer, const std::shared_ptr<ZEMRTResource>& rt,
                                      bool shape_only, ZEMLayer::Tensors& inputs,
                                      ZEMLayer::Tensors& outputs, const LogPlace& place) {
  ZEMErrorCode_ code = PrepareInt8(layer, rt, shape_only, inputs, outputs, place);
  if (code != ZEM_OK || shape_only) return code;
  GenerateFp32Data(*rt, inputs, outputs);
  code = DequantizeInputs(*rt, layer, inputs);
  if (code != ZEM_OK)
    ZEM_LOG_AT(kLogError, place, "int8 dequantize to fp32 data failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMLayerINT8::LeaveFp32(ZEMLayer& layer, ZEMRTResource& rt,
                                      const ZEMLayer::Tensors& outputs, const LogPlace& place) {
  const ZEMErrorCode_ code = QuantizeOutputs(rt, layer, outputs);
  if (code != ZEM_OK)
    ZEM_LOG_AT(kLogError, place, "fp32 quantize to int8 data failed, ret:%d", code);
  return code;
}

// Entries are found by the unsigned byte of a code: 0 to 127 stand for themselves, 128 for -128
// and 255 for -1. FindLimits must run after each change of the entries, or MapRows may take the
// wrong route.
void CodeTable::Fill(const float* values, float scale) {
  for (int i = 0; i < kSize; ++i) codes_[i] = SaturateRoundToInt8(scale * values[i]);
  FindLimits();
}

void CodeTable::FindLimits() {
  // If the table only clamps, its limits are the entries for -128 and 127. When these are 0 and
  // 100, the test holds only if -5 maps to 0, 50 to 50 and 110 to 100.
  limits_ = {codes_[128], codes_[127]};
  // std::clamp needs its lower limit to be no greater than the upper one, so a table with these in
  // the wrong order is ruled out before the loop.
  only_limits_ = limits_.least <= limits_.most;
  for (int code = -128; only_limits_ && code < 128; ++code)
    only_limits_ = codes_[code & 255] == std::clamp<int>(code, limits_.least, limits_.most);
}

void CodeTable::Map(const int8_t* in, int8_t* out, int64_t count) const {
  // With a single row the row index stays 0, so row strides of 0 do no harm.
  MapRows({in, out, 0, 0, 1, count});
}

void CodeTable::MapRows(const CodeRun& run) const {
  // Maps some columns of all the rows, by clamping where the table allows it and by look-up
  // otherwise.
  const auto map = [&](int64_t first, int64_t count) {
    CodeRun part = run;
    part.in += first;
    part.out += first;
    part.count = count;
    if (!only_limits_) return CodeStepKernels::Get().look_up(codes_.data(), part);
    for (int64_t y = 0; y < run.rows; ++y)
      LimitCodesAVX2(part.in + y * run.in_row, part.out + y * run.out_row, count, limits_);
  };
  int64_t done = 0;
  if (run.count >= kCodesAtOnce && UseAvx2()) {
    // If kCodesAtOnce were 32, a count of 70 would give done = 64. The last block would then start
    // at 38 and map 38 to 63 a second time, to the same results.
    done = run.count / kCodesAtOnce * kCodesAtOnce;
    map(0, done);
    if (done == run.count) return;
    // The last codes can be mapped twice where they are still there.
    if (run.in != run.out) return map(run.count - kCodesAtOnce, kCodesAtOnce);
  }
  // Where input and output are the same, a second mapping would start from codes already mapped,
  // so the rest is done singly from done on. Without the wide route done is 0 and this loop maps
  // everything.
  for (int64_t y = 0; y < run.rows; ++y) {
    const int8_t* in = run.in + y * run.in_row;
    int8_t* out = run.out + y * run.out_row;
    for (int64_t i = done; i < run.count; ++i) out[i] = codes_[static_cast<uint8_t>(in[i])];
  }
}

void MapCodes(const std::vector<CodeTable>& tables, const ZEMBuffInt8Proxy& in,
              const ZEMBuffInt8Proxy& out, int channel) {
  // There is either one table for all channels or one per channel, with channel as the number of
  // the first one in this view. For in.c = 3 and channel = 4, plane 5 takes table 4 + 5 % 3 = 6.
  for (int64_t plane = 0; plane < int64_t{in.n} * in.c; ++plane) {
    const CodeTable& table = tables[tables.size() == 1 ? 0 : channel + plane % in.c];
    const int64_t first = plane * in.plane_stride;
    // A plane is mapped as one run with its row padding, so in and out must have the same strides.
    table.Map(in.data + first, out.data + first, in.h * in.row_stride);
  }
}

}  // namespace zem
