#pragma once

#include "layers/avx/kernels/code_steps.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/layers/quant/rounding.h"

// Kernels of quantised layers with AVX2, for callers that have asked UseAvx2().
namespace zem {

struct PairRow;

// For PairConvolution.
void SumPairRowAVX2(const PairRow& row);
void RoundPairRowAVX2(const int32_t* sums, int64_t width, float scale, float divisor,
                      int8_t* codes);

// Whole groups of codes become the nearest code within limits. In place too.
void LimitCodesAVX2(const int8_t* in, int8_t* out, int64_t count, const CodeLimits& limits);

// As ExpandRows, in the order of ConvKernels::kAvx: four rows side by side, unless there is only
// one. Rows that fill up the last four repeat the last.
void ExpandRowsInFoursAVX2(const int8_t* codes, int rows, int64_t columns, const float* factors,
                           float* packed);

// Of up to eight int8 planes of one picture, the mean of the floats that DequantizeInt8AVX2 makes
// of them, summed as AverageWindows does.
inline constexpr int kMeansAtOnce = 8;
void AveragePlanesInt8AVX2(const ZEMBuffInt8Proxy& planes, float scale, float* means);

// The largest code of every window of a row. Codes that aren't given count as -128. Rows are padded
// to 32 codes.
struct CodeWindows {
  ZEMBuffInt8Proxy rows;  // those of one plane that the windows reach
  int64_t left;           // from the first window's begin to the plane
  int kernel, stride;     // across
  int64_t size;           // of all windows together; the scratch memory has 64 codes more
};
void LargestCodesAVX2(const CodeWindows& windows, int8_t* scratch, int8_t* largest, int count);

void PixelShuffleByTwoNhwc4UInt8AVX2(const ZEMBuffNhwc4UInt8Proxy& in,
                                     const ZEMBuffNhwc4UInt8Proxy& out);

// Codes as operands whose pairs of products can't saturate: code + 128 = 2 x half - odd. Where the
// odd part is left out, an odd code counts as the next even one.
struct SplitCodes {
  uint8_t* halves;  // both are padded with zeros to SplitSize
  uint8_t* odds;
};
ZEM_ALWAYS_INLINE constexpr int64_t SplitSize(int64_t count) { return (count + 31) / 32 * 32; }
// Reads SplitSize codes.
void SplitCodesAVX2(const int8_t* codes, int count, const SplitCodes& split);

// An int8 linear layer, for the first row of every plane.
struct LinearInt8AVX2Param {
  const int8_t* weights;     // a row for each output; up to 31 codes behind them are read
  const int32_t* bias_comp;  // what sums begin with, padded to a multiple of 4
  int outputs;
  int exact_from;    // the odd parts count from this input on: a multiple of 32, or all inputs
  uint8_t* scratch;  // 4 x SplitSize of the inputs
};
// The sums as floats, to rows that are padded to 4 at least.
void LinearInt8AVX2(const LinearInt8AVX2Param& param, const ZEMBuffInt8Proxy& in,
                    const ZEMBuffFp32Proxy& sums);

}  // namespace zem
