#pragma once

#include <algorithm>

#include "layers/avx/rows.h"
#include "layers/quant/codes.h"

namespace zem {

// Some rows of planes with a border of zeros around h x w elements. Calls make(first row of those,
// where its rows go) for what lies inside.
template <class View, typename Make>
void MakeBorderedRows(int h, int w, int top, int left, int first, const View& out,
                      const Make& make) {
  const int begin = std::clamp(top - first, 0, out.h);
  const int end = std::clamp(top + h - first, begin, out.h);
  View inside = out;
  inside.data += begin * out.row_stride + left;
  inside.h = end - begin;
  inside.w = w;
  if (inside.h > 0) make(first + begin - top, inside);
  for (int ch = 0; ch < out.c; ++ch) {
    auto* row = out.data + ch * out.plane_stride;
    for (int y = 0; y < out.h; ++y, row += out.row_stride) {
      const bool outside = y < begin || y >= end;
      std::fill_n(row, outside ? out.row_stride : left, 0);
      if (!outside) std::fill(row + left + w, row + out.row_stride, 0);
    }
  }
}

// int8 codes with zeros around them: `top` rows and `left` columns in front, others behind.
struct BorderedCodes {
  ZEMBuffInt8Proxy inside;
  int top = 0, left = 0;
};

// Rows of int8 codes that aren't written yet.
class CodeRows : public RowMaker {
 public:
  // Whether they are codes that lie in memory, but for a border. Who has one of its own may read
  // them there.
  virtual bool FindCodes(BorderedCodes&) const { return false; }
  // Bytes of scratch memory that `rows` rows take.
  virtual int64_t CodeScratch(int rows) const = 0;
  // As MakeRows, for out.c channels from `channel` on. It writes no further than the rows' padding.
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

// With AVX2, the ends of rows beyond a multiple of this are quantised one by one, and round ties
// otherwise.
inline constexpr int kQuantisedAtOnce = 16;
// Whether a border makes other floats such ends.
inline bool BorderMovesEnds(int left, int width, int bordered_width) {
  return left > 0 || width / kQuantisedAtOnce != bordered_width / kQuantisedAtOnce;
}

// Rows of floats that were codes, each of which has become one float: whoever wants codes again
// needn't have the floats. They need no scratch memory.
class DequantisedRows : public CodeRows {
 public:
  // Whether MakeCodes gives, from now on, what Quantize would make of the floats with this scale;
  // with `ends_move`, also when they stand elsewhere in their rows.
  virtual bool QuantiseWith(float scale, bool ends_move) const = 0;
  int64_t CodeScratch(int) const override { return 0; }

 protected:
  ~DequantisedRows() = default;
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
