#pragma once

#include "layers/avx/rows.h"
#include "layers/quant/codes.h"

namespace zem {

// Rows of int8 codes that aren't written yet.
class CodeRows : public RowMaker {
 public:
  // Bytes of scratch memory that `rows` rows take.
  virtual int64_t CodeScratch(int rows) const = 0;
  // As MakeRows, for out.c channels from `channel` on. It writes no further than the rows' padding.
  virtual void MakeCodes(int picture, int channel, int first, const ZEMBuffInt8Proxy& out,
                         uint8_t* scratch) const = 0;

 protected:
  ~CodeRows() = default;
};

// All rows of codes that were left waiting.
inline void WriteCodes(ZEMRTResource& rt, const ZEMLayer& layer, const CodeRows& rows,
                       const ZEMBuffInt8Proxy& to) {
  const int bands = LightBands(rt, layer, to);
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, rows.CodeScratch(to.h) / 4 + 1);
  ForRows(rt, bands, to.h, [&](Band band, int worker) {
    for (int picture = 0; picture < to.n; ++picture) {
      rows.MakeCodes(picture, 0, band.first, RowsOf(to, picture, band),
                     reinterpret_cast<uint8_t*>(scratch[worker]));
    }
  });
}

// Rows of floats that were codes, each of which has become one float: whoever wants codes again
// needn't have the floats. They need no scratch memory.
class DequantisedRows : public CodeRows {
 public:
  // Whether MakeCodes gives, from now on, what Quantize would make of the floats with this scale.
  virtual bool QuantiseWith(float scale) const = 0;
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
