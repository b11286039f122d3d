#pragma once

#include "zem/layers/quant/zemlinear_int8.h"

namespace zem {

// An odd input code counts as the next even one, so that pairs of products fit 16 bits. Only
// dynamic nets whose table says "per_channel" are exact: without reduce_range wholly, with it
// behind the last 32 inputs that are whole.
class ZEM_API ZEMLinearAVX2INT8 : public ZEMLinearINT8 {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;

 protected:
  LogPlace log_place() const override;
  void ComputeCodes(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                    const ZEMBuffInt8Proxy& out) override;

 private:
  int exact_from_ = 0;
  std::vector<int32_t> bias_comp_;    // takes back the 128 that inputs are raised by
  std::vector<float> requant_scale_;  // of static nets
};

}  // namespace zem
