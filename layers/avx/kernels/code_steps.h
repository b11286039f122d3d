#pragma once

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"

// Light steps on 8-bit codes, for callers that have asked UseAvx2().
namespace zem {

// int8 codes of a formula of two inputs, of which either may have a single row, column or channel.
// They are those of DequantizeInt8AVX2, the formula in floats and QuantizeInt8AVX2.
struct CodeFormula {
  enum Type { kProduct, kSum, kMax } type;
  float scales[2];   // of the inputs
  float factors[2];  // of a sum
  float out_scale;
};

// Where the output's rows or columns lie: each `part` of the way from `first` of the input to the
// next one, or to itself if it is the last. They never fall.
struct EnlargedAxis {
  const int32_t* first;  // both are padded to 16
  const float* part;
};

// Bilinear upsampling of int8 planes. The codes are those of DequantizeInt8AVX2, of
// SamplingKernels::kAvx and QuantizeInt8AVX2.
struct CodeEnlargement {
  EnlargedAxis rows, columns;
  float in_scale, out_scale;
  float* scratch;  // EnlargementScratch floats
};
ZEM_ALWAYS_INLINE int64_t EnlargementScratch(const ZEMBuffProxy& out) {
  return (int64_t{out.w} + 15) / 16 * 16 * 6;
}

inline constexpr int64_t kCodesAtOnce = 32;

// Codes in rows that lie apart.
struct CodeRun {
  const int8_t* in;
  int8_t* out;  // in place too
  int64_t in_row, out_row;
  int64_t rows, count;
};

struct CodeStepKernels {
  // Whole groups of codes become what the table has for their bytes.
  void (*look_up)(const int8_t* table, const CodeRun& run);
  void (*combine)(const CodeFormula& formula, const ZEMBuffInt8Proxy& a, const ZEMBuffInt8Proxy& b,
                  const ZEMBuffInt8Proxy& out, Band rows);
  void (*enlarge)(const CodeEnlargement& job, const ZEMBuffInt8Proxy& in,
                  const ZEMBuffInt8Proxy& out, Band rows);
  // Sums of uint8 pixels. Ties go to the even code, in the last bytes of a tensor without
  // `broadcast` away from zero. With it, `a` has a single channel.
  void (*add)(const ZEMBuffNhwc4UInt8Proxy& a, const ZEMBuffNhwc4UInt8Proxy& b,
              const ZEMBuffNhwc4UInt8Proxy& out, bool broadcast);

  static const CodeStepKernels& Get();  // the widest that may run
  static const CodeStepKernels kAvx2, kAvx512;
};

}  // namespace zem
