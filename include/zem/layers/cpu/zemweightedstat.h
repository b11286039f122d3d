#pragma once

#include <vector>

#include "zem/core/zembuff_proxy.h"
#include "zem/net/zemlayer.h"

namespace zem {

// The weighted mean and standard deviation of every channel, one in each output. Input 1 has a
// weight for every value, unless all have the same. The weights of a channel should sum to 1.
class ZEM_API ZEMWeightedStat : public ZEMLayer {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  // Forms for other instruction sets replace this one. The weights' strides are 0 when every row
  // has the same ones.
  virtual void WeightStatistics(const ZEMBuffFp32Proxy& values, const ZEMBuffFp32Proxy& weights,
                                const ZEMBuffFp32Proxy& means,
                                const ZEMBuffFp32Proxy& deviations) const;

  bool const_w_ = false;
  float w_value_ = 1;  // the weight of all values, if const_w_
  float eps_ = 0;      // the least deviation

 private:
  std::vector<float> const_row_;  // of w_value_
};

}  // namespace zem
