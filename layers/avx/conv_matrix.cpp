// Computes convolution outputs as matrix products, constant fills and thinned copies. ZEMgemm_avx
// checks the column count, then either wraps the caller's pointers in plane views for the points
// kernel or, when the weights aren't packed, hands over to AddProduct. That packs W and calls
// ZEMgemm_avx again with a PackedProduct, so the recursion ends after one level. The bias fill and
// the stride-2 copy stand apart from this path.
#define ZEM_LOG_FILE "zemconvolution_avx_impl"

#include "layers/avx/conv_matrix.h"

#include <algorithm>
#include <new>

#include "core/strided_copy.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/cpu/rows.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

// Planes of one row each.
ZEMBuffFp32Proxy MatrixView(const float* data, int rows, int64_t columns, int64_t apart) {
  // The row stride carries the column count and the width stays 0. Const is cast away because a
  // proxy holds a mutable pointer.
  return {{1, rows, 1, 0}, 8, 0, apart, columns, const_cast<float*>(data)};
}

ZEMErrorCode_ AddProduct(const float* w, const float* x, float* y, int m, int64_t n, int k,
                         int64_t ldw, int64_t ldx, int64_t ldy) try {
  const ConvKernels& kernels = GetKernels<ConvKernels>();
  ConvForms forms;
  forms.MakeFrom({.weight = {}, .bias = {}, .outputs = m, .kernels = &kernels});
  // The packed path replaces its output, so the result goes to `product`, whose rows lie n apart,
  // and is added to y afterwards.
  std::vector<float> dense(int64_t{m} * k), packed(PackedSize(m, k)), product(m * n);
  std::vector<float> work(int64_t{kPointColumns} * k);
  for (int64_t row = 0; row < m; ++row) std::copy_n(w + row * ldw, k, dense.data() + row * k);
  kernels.pack(dense.data(), m, k, packed.data());
  const ConvAVXState state = {{}, &forms, nullptr, 1};
  const PackedProduct plain = {state};
  ZEMgemm_avx(packed.data(), x, product.data(), m, n, k, k, ldx, n, work.data(), &plain);
  for (int64_t row = 0; row < m; ++row) {
    for (int64_t i = 0; i < n; ++i) y[row * ldy + i] += product[row * n + i];
  }
  return ZEM_OK;
} catch (const std::bad_alloc&) {
  return ZEM_ALLOC_FAILED;
}

}  // namespace

ZEMErrorCode_ ZEMgemm_avx(const float* w, const float* x, float* y, int m, int64_t n, int k,
                          int64_t ldw, int64_t ldx, int64_t ldy, float* work,
                          const PackedProduct* packed) {
  // AddProduct is reached only past this test, so both paths refuse such an n before anything is
  // written.
  if (n % 8 != 0) {
    ZEM_LOG(kLogError, "zem.ZEMgemm_avx", "Error: n must a multiple of 8.");
    return ZEM_INVALID_ARGUMENT;
  }
  if (!packed) return AddProduct(w, x, y, m, n, k, ldw, ldx, ldy);
  const ZEMBuffFp32Proxy out = packed->planes ? *packed->planes : MatrixView(y, m, n, ldy);
  ConvJob job = packed->state.Job(MatrixView(x, k, n, ldx), 0, 0, out);
  job.weights = w;
  packed->state.kernels().points(job, packed->in_cache, work);
  return ZEM_OK;
}

ZEMErrorCode_ FillConvOutputWithBias(const ConvAVXState& state, const ZEMBuffFp32Proxy&,
                                     const ZEMBuffFp32Proxy& out, bool) {
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch)
      std::fill_n(out.plane(b, ch), out.plane_stride, state.forms->bias[ch]);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ConvAVXIm2col(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& matrix,
                            const ConvAVXState& state) {
  if (state.stride_w != 2 || state.stride_h != 2 || state.group != 1) {
    ZEM_LOG(kLogError, "ZEMConvolutionAVXImpl", "still not support others im2col");
    return ZEM_FAILED;
  }
  // Steps of 2 in the source skip rows and columns: matrix row 1, column 3 comes from input row 2,
  // column 6.
  StridedCopy({in.n, in.c, matrix.h, matrix.w, 1}, matrix.data,
              {matrix.batch_stride, matrix.plane_stride, matrix.row_stride, 1, 1}, in.data,
              {in.batch_stride, in.plane_stride, 2 * in.row_stride, 2, 1});
  return ZEM_OK;
}

}  // namespace zem
