#pragma once

#include "layers/avx/kernels/quantize.h"
#include "layers/cpu/rows.h"
#include "layers/quant/codes.h"

namespace zem {

// int8 codes with zeros around them: `top` rows and `left` columns in front, others behind.
struct BorderedCodes {
  ZEMBuffInt8Proxy inside;
  int top = 0, left = 0;
};

// Rows of int8 codes that aren't written yet.
class CodeRows : public virtual WaitingRows {
 public:
  // Whether they are codes that lie in memory, but for a border. Who has one of its own may read
  // them there.
  virtual bool FindCodes(BorderedCodes&) const { return false; }
  // Bytes of scratch memory that `rows` rows take.
  virtual int64_t CodeScratch(int rows) const = 0;
  // Rows [first, first + out.h) of one picture, for out.c channels from `channel` on. It writes no
  // further than the rows' padding.
  virtual void MakeCodes(int picture, int channel, int first, const ZEMBuffInt8Proxy& out,
                         uint8_t* scratch) const = 0;

 protected:
  ~CodeRows() = default;
};

// All rows of codes that were left waiting.
inline void WriteCodes(ZEMRTResource& rt, int bands, const CodeRows& rows,
                       const ZEMBuffInt8Proxy& to) {
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, rows.CodeScratch(to.h) / 4 + 1);
  ForCodeParts(rt, bands, to, [&](const CodePart& part, int band) {
    for (int picture = 0; picture < to.n; ++picture) {
      rows.MakeCodes(picture, part.channels.first, part.rows.first, part.Of(to, picture),
                     reinterpret_cast<uint8_t*>(scratch[band]));
    }
  });
}

// Whether a border moves the place in a row where codes round otherwise to other floats.
inline bool BorderMovesEnds(int left, int width, int64_t bordered_width) {
  return left > 0 || QuantisedInVectors(width) != QuantisedInVectors(bordered_width);
}

// Rows of floats that were codes, each of which has become one float: whoever wants codes again
// needn't have the floats. They need no scratch memory.
class DequantisedRows : public RowMaker, public CodeRows {
 public:
  // Whether MakeCodes gives, from now on, what Quantize would make of the floats with this scale;
  // with `ends_move`, also when they stand elsewhere in their rows.
  virtual bool QuantiseWith(float scale, bool ends_move) const = 0;
  int64_t CodeScratch(int) const override { return 0; }

 protected:
  ~DequantisedRows() = default;
};

// The same with a border, whose codes are 0 too.
class BorderedDequantisedRows final : public DequantisedRows {
 public:
  BorderedDequantisedRows() = default;
  BorderedDequantisedRows(const DequantisedRows& inside, int h, int w, const RowBorder& border)
      : inside_(&inside), h_(h), w_(w), border_(border) {}

  int RowStep() const override { return 1; }
  double RowWork() const override { return 2 * inside_->RowWork(); }
  int64_t RowScratch(int rows) const override { return inside_->RowScratch(rows); }
  void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out,
                float* scratch) const override {
    MakeBorderedRows(h_, w_, border_.top, border_.left, first, out,
                     [&](int row, const ZEMBuffFp32Proxy& inside) {
                       inside_->MakeRows(picture, row, inside, scratch);
                     });
  }

  bool QuantiseWith(float scale, bool ends_move) const override {
    return inside_->QuantiseWith(scale,
                                 ends_move || BorderMovesEnds(border_.left, w_, border_.width));
  }
  bool FindCodes(BorderedCodes& codes) const override {
    if (!inside_->FindCodes(codes)) return false;
    codes.top += border_.top;
    codes.left += border_.left;
    return true;
  }
  void MakeCodes(int picture, int channel, int first, const ZEMBuffInt8Proxy& out,
                 uint8_t* scratch) const override {
    MakeBorderedRows(h_, w_, border_.top, border_.left, first, out,
                     [&](int row, const ZEMBuffInt8Proxy& inside) {
                       inside_->MakeCodes(picture, channel, row, inside, scratch);
                     });
  }

 private:
  const DequantisedRows* inside_ = nullptr;
  int h_ = 0, w_ = 0;
  RowBorder border_ = {};
};

// The same of pixels of uint8 codes.
class DequantisedPixels : public RowMaker {
 public:
  virtual void QuantiseWith(float step, uint8_t zero_point) const = 0;
  // Rows of all pictures.
  virtual void MakeCodes(Band rows, const ZEMBuffNhwc4UInt8Proxy& out) const = 0;

 protected:
  ~DequantisedPixels() = default;
};

}  // namespace zem
