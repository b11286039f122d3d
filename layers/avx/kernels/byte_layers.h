#pragma once

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/layers/quant/rounding.h"

// Kernels of quantised layers with AVX2, for callers that have asked UseAvx2().
namespace zem {

struct PairRow;

// For PairConvolution.
void SumPairRowAVX2(const PairRow& row);
void RoundPairRowAVX2(const int32_t* sums, int64_t width, float scale, float divisor,
                      int8_t* codes);

// Whole groups of codes become what the table has for their bytes, or the nearest code within
// limits. In place too.
inline constexpr int64_t kCodesAtOnce = 32;
void LookUpCodesAVX2(const int8_t* table, const int8_t* in, int8_t* out, int64_t count);
void LimitCodesAVX2(const int8_t* in, int8_t* out, int64_t count, const CodeLimits& limits);

// As ExpandRows, in the order of ConvKernels::kAvx: four rows side by side, unless there is only
// one. Rows that fill up the last four repeat the last.
void ExpandRowsInFoursAVX2(const int8_t* codes, int rows, int64_t columns, const float* factors,
                           float* packed);

// int8 codes of a formula of two inputs, of which either may have a single row, column or channel.
// They are those of DequantizeInt8AVX2, the formula in floats and QuantizeInt8AVX2.
struct CodeFormula {
  enum Type { kProduct, kSum, kMax } type;
  float scales[2];   // of the inputs
  float factors[2];  // of a sum
  float out_scale;
};
void CombineCodesAVX2(const CodeFormula& formula, const ZEMBuffInt8Proxy& a,
                      const ZEMBuffInt8Proxy& b, const ZEMBuffInt8Proxy& out, Band rows);

// Of up to eight int8 planes of one picture, the mean of the floats that DequantizeInt8AVX2 makes
// of them, summed as AverageWindows does.
inline constexpr int kMeansAtOnce = 8;
void AveragePlanesInt8AVX2(const ZEMBuffInt8Proxy& planes, float scale, float* means);

// Ties go to the even code, in the last bytes of a tensor without `broadcast` away from zero. With
// it, `a` has a single channel.
void EltwiseAddNhwc4UInt8KernelAVX2(const ZEMBuffNhwc4UInt8Proxy& a,
                                    const ZEMBuffNhwc4UInt8Proxy& b,
                                    const ZEMBuffNhwc4UInt8Proxy& out, bool broadcast);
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
