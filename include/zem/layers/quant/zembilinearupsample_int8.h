#pragma once

#include "zem/layers/cpu/zembilinearupsample.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// Computes in floats, with AVX2 in those of a few rows at a time.
class ZEM_API ZEMBilinearUpsampleINT8 : public Int8Form<ZEMBilinearUpsample> {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 private:
  void ComputeChannels(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in, const ZEMBuffInt8Proxy& out);

  // Where those of the output lie between those of the input.
  struct Lines {
    std::vector<int32_t> first;
    std::vector<float> part;
  };
  Lines rows_, columns_;
};

}  // namespace zem
