#pragma once

#include <cstdint>

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"

// The caller has asked UseAvx2(). Nothing is multiplied here, so one set serves all processors.
namespace zem {

struct PoolingKernelParam {
  bool average;  // or the maximum
  int kernel_w;
  int kernel_h;
  int stride_w;
  int stride_h;
};

// What windows find outside the input: 0 for averages, the lowest float for maxima.
struct PoolingBorders {
  int left;  // how far before the input the first window begins
  int top;
  bool repeats_column;  // behind the input they find its last column instead,
  bool repeats_row;     // or its last row
};

// Floats of scratch memory that one call of PoolingCommonKernelAVX takes.
int64_t PoolingScratch(const PoolingKernelParam& param, const PoolingBorders& borders,
                       const ZEMBuffProxy& in, const ZEMBuffProxy& out);
// Some rows of every plane of `out`. NaN never is a maximum; averages count the border.
void PoolingCommonKernelAVX(const PoolingKernelParam& param, const PoolingBorders& borders,
                            const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows,
                            float* scratch);
// Every plane is one window. Its sum is a single float in each lane, too little for large planes.
void PoolingGlobalKernelAVX(bool average, const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out);

// Some rows of every picture of `out`, with the spare channels of their pixels. Windows begin
// `left` and `top` before the input and are clipped to it; one that is left empty gives 0.
ZEM_API void MaxPoolNhwc4UInt8AVX2(const PoolingKernelParam& param,
                                   const ZEMBuffNhwc4UInt8Proxy& in,
                                   const ZEMBuffNhwc4UInt8Proxy& out, int64_t left, int64_t top,
                                   Band rows);

}  // namespace zem
