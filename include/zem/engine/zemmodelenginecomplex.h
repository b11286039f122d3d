#pragma once

#include "zem/engine/zem_model_engine_base.h"
#include "zem/engine/zemenginecomplex.h"

namespace zem {

// Runs a model on one or both sides of a complex context.
class ZEM_API ZEMModelEngineComplex : public ZEMEngineComplex {
 public:
  // A side without a parameter gets no engine. The parameters' model_desc and extra_param are taken
  // over here and set to null.
  ZEMModelEngineComplex(ZEMContextInterface* ctx, ZEMModelEngineParam_* looper_param,
                        ZEMModelEngineParam_* direct_param, bool synchronous);

  ZEMErrorCode_ CreateEngine(ZEMContextInterface* ctx, bool direct, ZEMEngine** out) override;
  ZEMErrorCode_ WarmUpLooperEngine() override;

 private:
  OwnedEngineParam looper_param_;
  OwnedEngineParam direct_param_;
};

}  // namespace zem
