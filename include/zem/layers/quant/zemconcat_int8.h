#pragma once

#include "zem/layers/cpu/zemconcat.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// Gives every input the output's scale on its way into its place; none lies inside the output.
class ZEM_API ZEMConcatINT8 : public Int8Form<ZEMConcat> {
 public:
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 private:
  std::vector<CodeTable> tables_;  // of each input
};

}  // namespace zem
