/*
 * Turns int8 or uint8 codes into floats, in three layers. ZEMU8Dequant writes its output at once.
 * The other two can put the work off: Take notes the input codes and runs every possible code's
 * value through the layers behind, and the object then waits in merging.waiting. A later layer
 * asks it for float rows, or first gives its own scale with QuantiseWith and then asks for codes,
 * which come from a table. If Take fails or waiting is not allowed, Run dequantises into the
 * output directly.
 */
#include "zem/layers/quant/zemdequant.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numeric>
#include <optional>

#include "layers/avx/kernels/code_steps.h"
#include "layers/quant/code_rows.h"
#include "layers/quant/code_values.h"
#include "layers/quant/node_steps.h"
#include "zem/config/instruction_sets.h"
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
      // One word per pixel, filled by memcpy because a pixel may lie at any address. Pieces of 128
      // keep this at 512 bytes of stack.
      uint32_t words[kPiece];
      for (int x = 0; x < count; ++x)
        std::memcpy(&words[x], row + (left + x) * codes.pixel_stride + first, 4);
      // With 6 channels the second round has first = 4 and writes two planes. The other two bytes
      // of each word are ignored.
      for (int i = 0; i < std::min(4, codes.c - first); ++i) {
        float* __restrict to = planes.row(b, first + i, y) + left;
        // The shift binds tighter than the mask, so this takes byte i of the word, which is
        // channel first + i on little-endian x86.
        for (int x = 0; x < count; ++x) to[x] = ValueOfUint8(words[x] >> 8 * i & 255, zero, scale);
      }
    }
  }
}

}  // namespace

// Int8 codes that wait to be dequantised. Take must have succeeded before rows or codes are asked
// for, and the input buffer must keep its contents until then, as only a view of it is held.
class ZEMDequant::Rows final : public DequantisedRows {
 public:
  // Whether the layers behind can be done along with it.
  bool Take(const std::shared_ptr<ZEMRTResource>& rt, const ZEMBuffInt8Proxy& codes, float scale,
            std::span<ZEMLayer* const> layers) {
    codes_ = codes;
    scale_ = scale;
    mapped_ = !layers.empty();
    // Two sets of values: the first for pixels that are dequantised in whole vectors, the second
    // for those at the end of a row, which are done one by one and may round differently.
    float* const values = values_.Open(rt, 2);
    if (!values) return false;
    std::array<int8_t, kCodes> all;
    // The count wraps at 128, so entry i holds the code whose byte is i: 0 to 127, then -128 to
    // -1. This is why MakeRows looks values up by uint8_t.
    std::iota(all.begin(), all.end(), 0);
    // Dequantize fills both sets itself, so that a looked-up value is the one it would have
    // written at such a place in a row.
    for (const bool end : {false, true})
      Dequantize(CodesIn(all, end), FloatsIn(values + end * kCodes, end), scale);
    return values_.Finish(rt, layers);
  }

  // The result lives in this object and refers back to it, so a second call replaces what the
  // first one returned.
  const WaitingRows* InBorder(int h, int w, const RowBorder& border) const override {
    bordered_ = {*this, h, w, border};
    return &bordered_;
  }

  int RowStep() const override { return 1; }
  double RowWork() const override { return codes_.c / 8.0 * codes_.row_stride; }
  int64_t RowScratch(int) const override { return 0; }
  void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out, float*) const override {
    const ZEMBuffInt8Proxy codes = RowsOf(codes_, picture, {first, first + out.h});
    // With no layers behind, the codes can be dequantised directly. Otherwise each byte picks a
    // value that has already been through those layers.
    if (!mapped_) {
      Dequantize(codes, out, scale_);
      return;
    }
    const int64_t vectors = DequantisedInVectors(codes_.w);
    ForEachRowPair(codes, out, [&](const int8_t* from, float* to) {
      // If 16 of 20 pixels fit whole vectors, x = 16 to 19 use the second set.
      for (int64_t x = 0; x < codes_.w; ++x)
        to[x] = values_.row(x >= vectors)[static_cast<uint8_t>(from[x])];
    });
  }

  // Prepares the tables from stored codes to codes of the given scale, and must come before
  // FindCodes and MakeCodes. If ends_move is set, pixels may change their place in the row, so the
  // answer is true only when one table serves all places.
  bool QuantiseWith(float scale, bool ends_move) const override {
    const Key key = {values_.version(), scale, UseAvx2()};
    if (!std::isfinite(scale)) return false;  // it would leave no code for 0
    // The key covers what the tables depend on, so asking again with the same scale and values
    // costs nothing.
    if (key == key_) return !ends_move || tables_.size() == 1;
    tables_.reserve(4);  // first: if it throws, the key must stay that of the tables
    tables_.clear();
    key_ = key;
    // Codes of whole vectors, of what is left to round one by one, and of what was dequantised so.
    // A border can also move the last into whole vectors.
    for (const int ends : {0, 1, 2, 3}) {
      // Table 0 is for pixels done in vectors both times, 1 for those only quantised one by one, 2
      // for those done one by one both times, and 3 for those only dequantised so.
      const bool one_by_one = ends == 1 || ends == 2;
      std::array<int8_t, kCodes> codes;
      Quantize(FloatsIn(values_.row(ends >= 2), one_by_one), CodesIn(codes, one_by_one), scale);
      tables_.emplace_back(codes);
    }
    // If all four agree, the place in the row makes no difference and one table is enough.
    if (std::ranges::count(tables_, tables_[0]) == 4) tables_.resize(1, tables_[0]);
    return !ends_move || tables_.size() == 1;
  }
  // True if the next layer can read the stored codes as they are, because the single table maps
  // each code to itself. The view is handed out in either case.
  bool FindCodes(BorderedCodes& codes) const override {
    codes = {codes_};
    return tables_.size() == 1 && tables_[0].changes_nothing();
  }
  void MakeCodes(int picture, int channel, int first, const ZEMBuffInt8Proxy& out,
                 uint8_t*) const override {
    ZEMBuffInt8Proxy codes = RowsOf(codes_, picture, {first, first + out.h});
    codes.data += channel * codes.plane_stride;
    codes.c = out.c;
    for (int ch = 0; ch < out.c; ++ch) {
      CodeRun run = {codes.data + ch * codes.plane_stride,
                     out.data + ch * out.plane_stride,
                     codes.row_stride,
                     out.row_stride,
                     out.h,
                     out.w};
      if (tables_.size() == 1) {
        tables_[0].MapRows(run);
        continue;
      }
      // Columns where the table changes. Ends of 16, 24 and 30 give runs of 16, 8 and 6 pixels
      // through tables 0, 1 and 2. The first end must not exceed the second, or a count would be
      // negative. Table 3 is not needed, as moved ends are accepted only with a single table.
      const int64_t ends[] = {QuantisedInVectors(out.w), DequantisedInVectors(out.w), out.w};
      for (int i = 0; i < 3; ++i) {
        run.count = ends[i] - (i > 0 ? ends[i - 1] : 0);
        tables_[i].MapRows(run);
        run.in += run.count;
        run.out += run.count;
      }
    }
  }

 private:
  static constexpr int kCodes = CodeValues::kCodes;

  // All in one row, or in rows so short that each is such an end.
  static ZEMBuffProxy SizeOfAll(bool ends) {
    return ends ? ZEMBuffProxy{1, 1, kCodes / 4, 4} : ZEMBuffProxy{1, 1, 1, kCodes};
  }
  static ZEMBuffFp32Proxy FloatsIn(const float* values, bool ends) {
    const ZEMBuffProxy size = SizeOfAll(ends);
    // The view takes a pointer to non-const, but QuantiseWith only reads through it.
    return {size, 8, kCodes, kCodes, size.w, const_cast<float*>(values)};
  }
  static ZEMBuffInt8Proxy CodesIn(std::array<int8_t, kCodes>& codes, bool ends) {
    const ZEMBuffProxy size = SizeOfAll(ends);
    return {size, kCodes, kCodes, size.w, codes.data()};
  }

  struct Key {
    int version = 0;
    float scale = 0;
    bool vectors = false;
    bool operator==(const Key&) const = default;
  };

  ZEMBuffInt8Proxy codes_;
  float scale_ = 0;
  bool mapped_ = false;  // by layers behind
  CodeValues values_;
  // QuantiseWith and InBorder change these although they are const, so neither may run at the same
  // time as a call that reads them.
  mutable std::vector<CodeTable> tables_;  // of the last to ask for codes
  mutable Key key_;
  mutable BorderedDequantisedRows bordered_;
};

ZEMDequant::ZEMDequant() : MergeableLayer(typeid(ZEMDequant)), rows_(std::make_unique<Rows>()) {
  is_int8_layer_ = true;
}

ZEMDequant::~ZEMDequant() = default;

ZEMErrorCode_ ZEMDequant::ParseLayerScale() {
  // Keeps a scale that is already there, which Run relies on when the producer cannot give one.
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
  if (merging.may_wait && rows_->Take(rt, from, input_scale_[0], merging.behind)) {
    // Take has put all layers behind into its values, so all count as done. The output buffer
    // stays unwritten until the waiting rows are asked for.
    merging.taken = static_cast<int>(merging.behind.size());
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
  // Scale and zero point come from the output's parameters, the only ones this layer requires.
  const ZEMBuffNhwc4UInt8Proxy codes =
      Uint8View(*in, output_scale_[0], output_uint8_zero_point_[0]);
  float* values = NhwcView(*out).data;
  ForPixelRows(*rt, *this, codes, [&](Band rows) {
    const int64_t end = int64_t{codes.n} * rows.end * codes.w;
    for (int64_t i = int64_t{rows.first} * codes.w; i < end; ++i) {
      const uint8_t* pixel = codes.data + i * codes.pixel_stride;
      // The floats are packed while the codes keep their pixel stride: with 3 channels and a
      // stride of 4, pixel 10 is read at byte 40 and written at float 30.
      float* __restrict to = values + i * codes.c;
      for (int ch = 0; ch < codes.c; ++ch)
        to[ch] = ValueOfUint8(pixel[ch], codes.zero_point, codes.scale);
    }
  });
  return ZEM_OK;
}

// Uint8 pixels that wait to be dequantised. One set of values and one table are enough, as a code
// gets the same value wherever it stands in the row. Like Rows, it keeps only a view of the input.
class ZEMDequant_NHWC4_U8_To_NCHW_FP32::Pixels final : public DequantisedPixels {
 public:
  // As ZEMDequant::Rows has it.
  bool Take(const std::shared_ptr<ZEMRTResource>& rt, const ZEMBuffNhwc4UInt8Proxy& codes,
            std::span<ZEMLayer* const> layers) {
    codes_ = codes;
    float* const values = values_.Open(rt, 1);
    if (!values) return false;
    DequantizeAllUint8(codes.scale, codes.zero_point, values);
    return values_.Finish(rt, layers);
  }

  int RowStep() const override { return 1; }
  double RowWork() const override { return codes_.c / 8.0 * codes_.w; }
  int64_t RowScratch(int) const override { return 0; }
  void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out, float*) const override {
    const ZEMBuffNhwc4UInt8Proxy codes = RowsOf(codes_, picture, {first, first + out.h});
    for (int ch = 0; ch < out.c; ++ch) {
      for (int y = 0; y < out.h; ++y) {
        // The codes are interleaved and the output is planar, so a channel starts ch bytes into
        // the row and goes on in steps of pixel_stride.
        const uint8_t* from = codes.data + y * codes.row_stride + ch;
        float* const to = out.row(0, ch, y);
        for (int x = 0; x < out.w; ++x) to[x] = values_.row(0)[from[x * codes.pixel_stride]];
      }
    }
  }

  void QuantiseWith(float step, uint8_t zero_point) const override {
    const Key key = {values_.version(), step, zero_point, UseAvx2()};
    if (key != key_) table_.emplace(QuantizeAllUint8(values_.row(0), step, zero_point));
    // Set last: if QuantizeAllUint8 throws, the old key still belongs to the old table.
    key_ = key;
  }
  void MakeCodes(Band rows, const ZEMBuffNhwc4UInt8Proxy& out) const override {
    for (int picture = 0; picture < out.n; ++picture) {
      // Maps the rows in one run, with any filler bytes between pixels or rows, since all channels
      // share the table: 10 rows of 64 bytes take 640 lookups. Both views must have the same
      // strides, and QuantiseWith must have made the table.
      table_->Map(reinterpret_cast<const int8_t*>(RowsOf(codes_, picture, rows).data),
                  reinterpret_cast<int8_t*>(RowsOf(out, picture, rows).data),
                  rows.size() * out.row_stride);
    }
  }

 private:
  struct Key {
    int version = 0;
    float step = 0;
    uint8_t zero_point = 0;
    bool vectors = false;
    bool operator==(const Key&) const = default;
  };

  ZEMBuffNhwc4UInt8Proxy codes_;
  CodeValues values_;
  mutable std::optional<CodeTable> table_;  // of the last to ask for codes
  mutable Key key_;
};

ZEMDequant_NHWC4_U8_To_NCHW_FP32::ZEMDequant_NHWC4_U8_To_NCHW_FP32()
    : MergeableLayer(typeid(ZEMDequant_NHWC4_U8_To_NCHW_FP32)),
      pixels_(std::make_unique<Pixels>()) {}

ZEMDequant_NHWC4_U8_To_NCHW_FP32::~ZEMDequant_NHWC4_U8_To_NCHW_FP32() = default;

ZEMErrorCode_ ZEMDequant_NHWC4_U8_To_NCHW_FP32::Forward(std::shared_ptr<ZEMRTResource> rt,
                                                        bool shape_only, Tensors& inputs,
                                                        Tensors& outputs) {
  Merging alone;
  return Run(rt, shape_only, inputs, outputs, alone);
}

ZEMErrorCode_ ZEMDequant_NHWC4_U8_To_NCHW_FP32::ForwardMerged(
    const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs, Tensors& outputs, Merging& merging) {
  return Run(rt, false, inputs, outputs, merging);
}

ZEMErrorCode_ ZEMDequant_NHWC4_U8_To_NCHW_FP32::Run(const std::shared_ptr<ZEMRTResource>& rt,
                                                    bool shape_only, Tensors& inputs,
                                                    Tensors& outputs, Merging& merging) {
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  ZEMErrorCode_ code = shape_only ? ZEM_OK : RequireUint8Scales(*this, 0, 1, kTag);
  if (code == ZEM_OK) code = PrepareNode(*this, rt, shape_only, inputs, outputs, in, out, kTag);
  if (code != ZEM_OK || shape_only) return code;
  const ZEMBuffNhwc4UInt8Proxy codes =
      Uint8View(*in, output_scale_[0], output_uint8_zero_point_[0]);
  const ZEMBuffFp32Proxy planes = Fp32View(*out);
  if (merging.may_wait && pixels_->Take(rt, codes, merging.behind)) {
    merging.taken = static_cast<int>(merging.behind.size());
    merging.waiting = pixels_.get();
    return ZEM_OK;
  }
  // A band covers its rows in every picture, so the work is split by height and not by batch.
  ForCodeRows(*rt, *this, codes, [&](Band rows) {
    for (int b = 0; b < codes.n; ++b) {
      for (int y = rows.first; y < rows.end; ++y) DequantizeRow(codes, planes, b, y);
    }
  });
  return ZEM_OK;
}

}  // namespace zem
