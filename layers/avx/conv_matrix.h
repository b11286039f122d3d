#pragma once

#include "layers/avx/conv_state.h"

// A convolution as a product of matrices. All three need UseAvx2().
namespace zem {

// Says that W is a convolution's packed weights. Sums then begin with its biases and replace Y, and
// `work` holds kPointColumns floats for each row of X.
struct PackedProduct {
  const ConvAVXState& state;
  bool in_cache = false;  // X has just been made for this, needs no work memory and is overwritten
  const ZEMBuffFp32Proxy* planes = nullptr;  // if Y's rows are planes of several rows each
};

// Y += W x X for rows that lie ldw, ldx and ldy floats apart; W is m x k, X is k x n. 2 unless n is
// a multiple of 8; 1 when memory can't be had.
ZEMErrorCode_ ZEMgemm_avx(const float* w, const float* x, float* y, int m, int64_t n, int k,
                          int64_t ldw, int64_t ldx, int64_t ldy, float* work,
                          const PackedProduct* packed = nullptr);

// Every float of a plane, its padding too, becomes the channel's bias or 0.
ZEMErrorCode_ FillConvOutputWithBias(const ConvAVXState& state, const ZEMBuffFp32Proxy& in,
                                     const ZEMBuffFp32Proxy& out, bool multi_thread);

// The matrix of a 1x1 layer of one group at stride 2: every other row and column. 18 for others.
ZEMErrorCode_ ConvAVXIm2col(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& matrix,
                            const ConvAVXState& state);

}  // namespace zem
