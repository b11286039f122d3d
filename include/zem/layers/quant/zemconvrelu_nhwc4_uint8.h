#pragma once

#include "zem/layers/quant/zemconvolution_nhwc4_uint8.h"

namespace zem {

// No code lies below the output's zero point, whatever the slope: stored models may have one that
// was never used. The other parameters are those of a "Convolution".
class ZEM_API ZEMConvReluNhwc4UInt8 : public ZEMConvolutionNhwc4UInt8 {
 public:
  ZEMConvReluNhwc4UInt8() { least_sum_ = 0; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
};

}  // namespace zem
