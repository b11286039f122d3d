#pragma once

#include <memory>
#include <vector>

#include "zem/engine/zem_model_engine_base.h"
#include "zem_core.h"

namespace zem {

class ZEMNet;

// Runs a net in this process, on its context's device.
class ZEM_API ZEMModelEngineImpl : public ZEMModelEngine {
 public:
  explicit ZEMModelEngineImpl(ZEMContextInterface* ctx);

  ~ZEMModelEngineImpl() override;
  ZEMErrorCode_ DoProcess(void** inputs, void** outputs) override;
  ZEMErrorCode_ GetBlobDimension(const char* name, ZEMBlobDimension_& dimension) override;
  ZEMErrorCode_ ClearCalcCache() override;
  ZEMErrorCode_ GetCalcResourceRequirement(ZEMCalcResourceRequirement& requirement) override;
  ZEMErrorCode_ Config(const char* layer_name, const char* content) override;
  ZEMErrorCode_ DoCalcNetGflops(void** inputs, void** outputs, double* gflops) override;
  ZEMErrorCode_ Initialize(ZEMModelEngineParam_* param) override;
  // With shape_only the arrays are not read and only `dims` is filled, one for each output.
  virtual ZEMErrorCode_ DoProcessImpl(void** inputs, void** outputs, bool shape_only,
                                      std::vector<ZEMBlobDimension_>* dims);

  std::shared_ptr<ZEMNet> net() const { return net_; }

 private:
  std::shared_ptr<ZEMNet> net_;
  ZEMCalcResourceRequirement requirement_;
  bool disable_mem_reuse_ = false;
};

}  // namespace zem
