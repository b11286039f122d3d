/*
 * Multiplies two 4-axis tensors as batches of matrices, one product for each pair of batch and
 * channel. ReadParams accepts only a JSON description with axis_num 4. The output takes its shape
 * from the first input, with the width of the second. CheckInputs compares the shapes that Compute
 * then relies on without testing them again.
 */
#include "zem/layers/cpu/zemmatmul.h"

#include "layers/cpu/windows.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLinear";

}  // namespace

ZEMErrorCode_ ZEMMatmul::ReadParams(ParamReader& reader) {
  if (reader.is_text()) {
    ZEM_LOG(kLogError, kTag, "Matmul Only support on json file");
    return ZEM_PARAM_FAILED;
  }
  reader.Int("axis_num", axis_num_);
  if (axis_num_ != 4) {
    ZEM_LOG(kLogError, kTag, "Matmul Only support on 4 axis Tensors, run on %d", axis_num_);
    reader.Fail();
  }
  return reader.code();
}

LogPlace ZEMMatmul::log_place() const { return kTag; }

ZEMErrorCode_ ZEMMatmul::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                const Tensors& inputs) {
  // For example, 1x2x3x4 and 1x2x4x5 give 1x2x3x5.
  dim = inputs[0]->dim();
  dim.w = inputs[1]->w();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMMatmul::CheckInputs(const Tensors& inputs) const {
  const ZEMBlobDimension_ a = inputs[0]->dim();
  const ZEMBlobDimension_ b = inputs[1]->dim();
  if (a.n == b.n && a.c == b.c && a.w == b.h) return ZEM_OK;
  ZEM_LOG(kLogError, kTag, "no product of %dx%dx%dx%d and %dx%dx%dx%d, layer_name:%s", a.n, a.c,
          a.h, a.w, b.n, b.c, b.h, b.w, name_.c_str());
  return ZEM_FAILED;
}

// SumProducts sees each column of b as a window of b.h values and each row of a as the weights of
// one channel. A channel's results therefore form one output row, which is why dst_plane is the
// row stride.
void ZEMMatmul::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  const ZEMBuffFp32Proxy& a = in[0];
  const ZEMBuffFp32Proxy& b = in[1];
  const Window column = {.h = b.h, .row = b.row_stride};
  const WindowGrid columns = {.w = out.w};
  for (int n = 0; n < out.n; ++n) {
    for (int ch = 0; ch < out.c; ++ch) {
      const WindowWeights rows = {.channels = out.h,
                                  .weight = a.plane(n, ch),
                                  .weight_stride = a.row_stride,
                                  .dst_plane = out.row_stride};
      SumProducts(column, columns, rows, b.plane(n, ch), out.plane(n, ch));
    }
  }
}

}  // namespace zem
