// uint8 pixels that get other places.
#define ZEM_LOG_FILE "zemconcat_nhwc4_uint8"

#include <algorithm>
#include <cstring>

#include "core/bands.h"
#include "layers/quant/code_values.h"
#include "layers/quant/codes.h"
#include "net/open_buffs.h"
#include "zem/layers/quant/zemconcat_nhwc4_uint8.h"
#include "zem/layers/quant/zemnearestupsample_nhwc4_uint8.h"

namespace zem {
namespace {

// These tags go to RequireTable and the log calls, so that a message shows which of the two layers
// failed.
constexpr char kConcatTag[] = "zem.ZEMConcatNhwc4UInt8";
constexpr char kNearestTag[] = "zem.ZEMNearestUpsampleNhwc4UInt8";

// Copies of a constant size need no call.
void CopyPixel(const uint8_t* from, uint8_t* to, int64_t size) {
  // A pixel of 23 bytes is copied as 16, then 4, then 3 single bytes.
  int64_t i = 0;
  for (; i + 16 <= size; i += 16) std::memcpy(to + i, from + i, 16);
  for (; i + 4 <= size; i += 4) std::memcpy(to + i, from + i, 4);
  for (; i < size; ++i) to[i] = from[i];
}

// work(picture, y, codes) for every row of an input, mapped. The threads share them.
template <typename Work>
void ForMappedRows(ZEMRTResource& rt, const ZEMLayer& layer, const CodeTable& table,
                   const ZEMBuffNhwc4UInt8Proxy& in, const Work& work) {
  const int bands = LightBands(rt, layer, in);
  // The + 1 makes up for the remainder that the division drops: 10 bytes need 3 pieces of four,
  // not 2.
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, in.row_stride / 4 + 1);
  ForRows(rt, bands, in.h, [&](Band rows, int worker) {
    // Each worker has its own piece and overwrites it with every row, so work has to finish with
    // codes before it returns.
    auto* const mapped = reinterpret_cast<int8_t*>(scratch[worker]);
    for (int picture = 0; picture < in.n; ++picture) {
      for (int y = rows.first; y < rows.end; ++y) {
        const uint8_t* codes = in.data + picture * in.batch_stride + y * in.row_stride;
        // If the table maps each code to itself, work reads straight from the input and the copy
        // is saved. Otherwise the whole row_stride is mapped, so pixels keep their distance in the
        // copy.
        if (!table.changes_nothing()) {
          table.Map(reinterpret_cast<const int8_t*>(codes), mapped, in.row_stride);
          codes = reinterpret_cast<const uint8_t*>(mapped);
        }
        work(picture, y, codes);
      }
    }
  });
}

}  // namespace

// Makes one table for each input, from its scale and zero point to those of the single output.
// Without full scales the result is empty, and the Forward methods below refuse to run on that.
std::vector<CodeTable> MoveTables(const ZEMLayer& layer) {
  const size_t inputs = layer.input_blobs().size();
  std::vector<CodeTable> tables;
  if (!HasUint8Scales(layer, inputs, 1)) return tables;  // reported when the layer is to run
  for (size_t i = 0; i < inputs; ++i) {
    // Every code is turned into its value and then into the output's code, so rounding happens
    // once, here, and rows only need lookups.
    float values[CodeValues::kCodes];
    DequantizeAllUint8(layer.input_scale()[i], layer.input_uint8_zero_point()[i], values);
    tables.push_back(
        QuantizeAllUint8(values, layer.output_scale()[0], layer.output_uint8_zero_point()[0]));
  }
  return tables;
}

ZEMErrorCode_ ZEMConcatNhwc4UInt8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                           Tensors& inputs, Tensors& outputs) {
  // Each input is mapped by the table of its own index, so fewer tables than inputs must stop the
  // layer here.
  ZEMErrorCode_ code =
      RequireTable(shape_only || tables_.size() >= inputs.size(), *this, kConcatTag);
  if (code != ZEM_OK) return code;
  code = GenerateBlobData(ZEM_NHWC4_UINT8, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kConcatTag, "gen data failed, rets:%d", code);
  if (code != ZEM_OK || shape_only) return code;

  std::shared_ptr<ZEMBuff> buff;
  code = OpenToWrite(ZEM_NHWC4_UINT8, *outputs[0], buff, kConcatTag);
  if (code != ZEM_OK) return code;
  // The loop below reuses buff for the inputs; from then on it is the output tensor that has to
  // keep this memory alive.
  const ZEMBuffNhwc4UInt8Proxy out = Uint8View(*buff);
  // The place of the next input's channels in an output pixel: inputs of 3 and 5 channels start at
  // 0 and 3.
  int first = 0;
  for (size_t i = 0; i < inputs.size(); ++i) {
    code = OpenToRead(ZEM_NHWC4_UINT8, *inputs[i], buff, kConcatTag);
    if (code != ZEM_OK) return code;
    const ZEMBuffNhwc4UInt8Proxy in = Uint8View(*buff);
    ForMappedRows(*rt, *this, tables_[i], in, [&](int picture, int y, const uint8_t* codes) {
      uint8_t* const to = out.data + picture * out.batch_stride + y * out.row_stride + first;
      // Only in.c bytes are copied, not the whole pixel_stride, so the spare channels of the last
      // input can't run into the next output pixel.
      for (int64_t x = 0; x < in.w; ++x)
        CopyPixel(codes + x * in.pixel_stride, to + x * out.pixel_stride, in.c);
    });
    first += in.c;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNearestUpsampleNhwc4UInt8::Forward(std::shared_ptr<ZEMRTResource> rt,
                                                    bool shape_only, Tensors& inputs,
                                                    Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  ZEMErrorCode_ code = RequireTable(shape_only || !tables_.empty(), *this, kNearestTag);
  if (code == ZEM_OK)
    code = GenerateOutputBlobDataForSameShape(rt, shape_only, ZEM_NHWC4_UINT8, inputs, outputs,
                                              in_buff, out_buff);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kNearestTag, "generate data failed, ret:%d", code);
  if (code != ZEM_OK || shape_only) return code;
  const ZEMBuffNhwc4UInt8Proxy in = Uint8View(*in_buff), out = Uint8View(*out_buff);
  // The channels stay the same, so the input's pixel size serves for the output too, spare
  // channels included.
  const int64_t pixel = in.pixel_stride;
  ForMappedRows(*rt, *this, tables_[0], in, [&](int picture, int y, const uint8_t* codes) {
    // Each input row owns stride_h_ output rows, so threads never write the same one: at stride_h_
    // 3, input row 2 fills rows 6, 7 and 8.
    uint8_t* const row = out.data + picture * out.batch_stride + y * stride_h_ * out.row_stride;
    uint8_t* to = row;
    for (int64_t x = 0; x < in.w; ++x) {
      for (int i = 0; i < stride_w_; ++i, to += pixel) CopyPixel(codes + x * pixel, to, pixel);
    }
    // Only the first of these rows is built pixel by pixel; the others are copies, so it has to be
    // complete by now.
    for (int i = 1; i < stride_h_; ++i) std::memcpy(row + i * out.row_stride, row, out.row_stride);
  });
  return ZEM_OK;
}

}  // namespace zem
