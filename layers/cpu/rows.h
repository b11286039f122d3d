#pragma once

#include <algorithm>
#include <cstdint>

#include "zem/core/zembuff_proxy.h"

namespace zem {

class ZEMRTResource;
class ZEMTensor;

// Floats of scratch memory that stay in the second cache. Twice as many cost several threads a
// tenth.
inline constexpr int64_t kRowScratch = 32 * 1024;
// Columns whose sums a 1x1 convolution holds in registers.
inline constexpr int kPointColumns = 48;

// `top` rows and `left` columns of zeros in front of some planes; others behind them make rows of
// `width`.
struct RowBorder {
  int top, left;
  int64_t width;
};

// Output that a layer has left unwritten for the next one: floats (RowMaker), codes (CodeRows of
// layers/quant/code_rows.h), or either, as the next one likes. That says with RowsAs what it takes:
// from a virtual base, a cast that checks nothing doesn't compile.
class WaitingRows {
 public:
  // Vectors of 8 that go through an instruction for one row.
  virtual double RowWork() const = 0;
  // The same planes of `h` x `w` in a border, for as long as these wait. Null where whoever adds it
  // needs them written.
  virtual const WaitingRows* InBorder(int /*h*/, int /*w*/, const RowBorder&) const {
    return nullptr;
  }

 protected:
  ~WaitingRows() = default;
};

// Null stays null; rows of another kind throw std::bad_cast.
template <class Rows>
const Rows* RowsAs(const WaitingRows* rows) {
  return rows ? &dynamic_cast<const Rows&>(*rows) : nullptr;
}

// Floats. It computes a few rows at a time, on any thread, into any memory.
class RowMaker : public virtual WaitingRows {
 public:
  // Rows are asked for from multiples of this on.
  virtual int RowStep() const = 0;
  // Floats of scratch memory that `rows` rows take.
  virtual int64_t RowScratch(int rows) const = 0;
  // Rows [first, first + out.h) of one picture; `out` holds nothing else.
  virtual void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out,
                        float* scratch) const = 0;

 protected:
  ~RowMaker() = default;
};

// Rows of a tensor that is written, `top` rows and `left` columns of zeros in front of it and
// others behind it. Who has a border of its own may read `inside` and add this one to that.
class BorderedRows : public RowMaker {
 public:
  ZEMBuffFp32Proxy inside;
  int top = 0, left = 0;

 protected:
  ~BorderedRows() = default;
};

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

// All rows of `out`, in bands.
void MakeAllRows(ZEMRTResource& rt, int threads, const RowMaker& layer,
                 const ZEMBuffFp32Proxy& out);
// All rows of a tensor whose floats were left waiting; nothing where `rows` is null.
void WriteWaitingRows(ZEMRTResource& rt, int threads, const WaitingRows* rows, ZEMTensor& tensor);

// A few rows of every channel of `whole` in scratch memory, and the floats that they take there.
ZEMBuffFp32Proxy RowsInScratch(float* scratch, int rows, const ZEMBuffFp32Proxy& whole);
int64_t FloatsOfRows(int rows, const ZEMBuffFp32Proxy& whole);

}  // namespace zem
