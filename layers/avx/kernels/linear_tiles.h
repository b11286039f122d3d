#pragma once

#include "layers/avx/kernels/vector8.h"

// Rows times a matrix that has a row for each output, as it lies in the file. Included inside a
// region. `Matrix` has Load(output, k), eight weights as floats, which may reach beyond their row;
// and Finish(sums, first), the results of the four outputs from `first` on, which may be padding.
namespace zem {
namespace {

// A sum's order is the same in every tile, so a row gives the same bits wherever it stands.
template <class I, int kOutputs, int kRows, class Matrix>
ZEM_ALWAYS_INLINE void LinearTile(const Matrix& matrix, const ZEMBuffFp32Proxy& in,
                                  const ZEMBuffFp32Proxy& out, int64_t y, int first) {
  const float* x = in.data + y * in.row_stride;
  int output[kOutputs];  // padding repeats the last one
  __m256 sum[kOutputs * kRows];
#pragma GCC unroll 8
  for (int i = 0; i < kOutputs; ++i) output[i] = first + i < out.w ? first + i : out.w - 1;
#pragma GCC unroll 12
  for (int i = 0; i < kOutputs * kRows; ++i) sum[i] = I::Set(0);
  const auto add = [&](int64_t k, auto keep) __attribute__((always_inline)) {
    __m256 value[kRows];
#pragma GCC unroll 3
    for (int r = 0; r < kRows; ++r) value[r] = keep(I::Load(x + r * in.row_stride + k));
#pragma GCC unroll 8
    for (int i = 0; i < kOutputs; ++i) {
      __m256 weight = keep(matrix.Load(output[i], k));
      if constexpr (kRows > 1) asm("" : "+x"(weight));  // else g++ loads it again for every row
#pragma GCC unroll 3
      for (int r = 0; r < kRows; ++r) {
        sum[r * kOutputs + i] = I::MulAdd(weight, value[r], sum[r * kOutputs + i]);
      }
    }
  };
  int64_t k = 0;
  for (; k + 8 <= in.w; k += 8) add(k, [&](__m256 v) { return v; });
  if (k < in.w) {
    const __m256 within = _mm256_castsi256_ps(I::Within(k, in.w));
    add(k, [&](__m256 v) { return _mm256_and_ps(v, within); });
  }
#pragma GCC unroll 3
  for (int i = 0; i < kOutputs * kRows; i += 4) {
    const __m256 halves =
        _mm256_hadd_ps(_mm256_hadd_ps(sum[i], sum[i + 1]), _mm256_hadd_ps(sum[i + 2], sum[i + 3]));
    const __m128 four = _mm256_castps256_ps128(halves) + _mm256_extractf128_ps(halves, 1);
    const int at = first + i % kOutputs;
    _mm_storeu_ps(out.data + (y + i / kOutputs) * out.row_stride + at, matrix.Finish(four, at));
  }
}

// All rows of all planes, which follow each other.
template <class I, class Matrix>
ZEM_ALWAYS_INLINE void LinearRows(const Matrix matrix, const ZEMBuffFp32Proxy in,
                                  const ZEMBuffFp32Proxy out) {
  constexpr int kBlock = 48;  // rows that stay in the cache while the matrix passes once
  const int64_t rows = int64_t{out.n} * out.c * out.h;
  for (int64_t begin = 0; begin < rows; begin += kBlock) {
    const int64_t end = begin + kBlock < rows ? begin + kBlock : rows;
    for (int first = 0; first < out.w; first += 4) {
      int64_t y = begin;
      for (; y + 3 <= end; y += 3) LinearTile<I, 4, 3>(matrix, in, out, y, first);
      if (end - y == 2) LinearTile<I, 4, 2>(matrix, in, out, y, first);
      // A single row needs 8 sums to hide how long an addition takes.
      if (end - y == 1 && first % 8 == 0) LinearTile<I, 8, 1>(matrix, in, out, y, first);
    }
  }
}

}  // namespace
}  // namespace zem
