#pragma once

#include "zem/layers/cpu/zembilinearupsample.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

struct BilinearTables;

// Computes in floats, with AVX2 in those of one channel at a time.
class ZEM_API ZEMBilinearUpsampleINT8 : public Int8Form<ZEMBilinearUpsample> {
 public:
  ZEMBilinearUpsampleINT8();
  ~ZEMBilinearUpsampleINT8() override;

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 private:
  void ComputeChannels(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in, const ZEMBuffInt8Proxy& out);

  std::unique_ptr<BilinearTables> tables_;
};

}  // namespace zem
