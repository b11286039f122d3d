#pragma once

#include <cstdint>

#include "zem/core/zembuff_proxy.h"

namespace zem {

class ZEMRTResource;
class ZEMTensor;

// Floats of scratch memory that stay in the second cache. Twice as many cost several threads a
// tenth.
inline constexpr int64_t kRowScratch = 32 * 1024;

// Work that can compute a few rows of its output at a time, on any thread, into any memory.
class RowMaker {
 public:
  // Rows are asked for from multiples of this on.
  virtual int RowStep() const = 0;
  // Vectors of 8 that go through an instruction for one row.
  virtual double RowWork() const = 0;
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

// All rows of `out`, in bands.
void MakeAllRows(ZEMRTResource& rt, int threads, const RowMaker& layer,
                 const ZEMBuffFp32Proxy& out);
// All rows of a tensor whose floats were left waiting; nothing where `layer` is null.
void WriteWaitingRows(ZEMRTResource& rt, int threads, const RowMaker* layer, ZEMTensor& tensor);

// A few rows of every channel of `whole` in scratch memory, and the floats that they take there.
ZEMBuffFp32Proxy RowsInScratch(float* scratch, int rows, const ZEMBuffFp32Proxy& whole);
int64_t FloatsOfRows(int rows, const ZEMBuffFp32Proxy& whole);

}  // namespace zem
