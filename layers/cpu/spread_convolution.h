#pragma once

#include <vector>

#include "zem/core/large_vector.h"
#include "zem/layers/cpu/zemconvolution.h"

namespace zem {

// The convolution inside a deconvolution. Its input is 0 except for elements that lie a stride
// apart, one of them in the last place of the first window; products with the zeros are left out.
//
// Outputs that lie a stride apart find the elements under the same weights. So each such part of
// the kernel is a convolution of its own, and the results interleave.
class SpreadConvolution : public ZEMConvolution {
 public:
  SpreadConvolution(int input_stride_h, int input_stride_w)
      : input_stride_h_(input_stride_h), input_stride_w_(input_stride_w) {}

  ZEMErrorCode_ SyncParamToDev() override;

 protected:
  void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const override;

 private:
  int input_stride_h_;
  int input_stride_w_;
  std::vector<LargeVector<float>> parts_;  // by the row and the column of their first weight
};

}  // namespace zem
