#pragma once

#include <memory>
#include <vector>

#include "zem/engine/zem_model_engine_base.h"
#include "zem_core.h"

namespace zem {

class ZEMNet;
class ZEMPerfCounter;
class ZEMRTResource;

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
  // With shape_only the arrays are not read and nothing is computed. `dims` receives the size of
  // every output; it may be null.
  virtual ZEMErrorCode_ DoProcessImpl(void** inputs, void** outputs, bool shape_only,
                                      std::vector<ZEMBlobDimension_>* dims);

  std::shared_ptr<ZEMNet> net() const { return net_; }

 private:
  using Tensors = std::vector<std::shared_ptr<ZEMTensor>>;

  // An input of the net. The host's data is converted to the first of its types; readers that
  // prefer another make copies.
  struct InputBlob {
    int index;  // in the net's tensors, -1 when the net doesn't know the name
    std::vector<ZEMDataType_> types;
  };

  struct Request {
    std::shared_ptr<ZEMRTResource> rt;
    ZEMPerfCounter& perf;
    void** inputs;
    void** outputs;
    bool shape_only;
    std::vector<ZEMBlobDimension_>* dims;
  };

  ZEMErrorCode_ SizeTensorMemCache();
  int FindTensor(const std::string& blob) const;
  void FindBlobs();
  // 2 for an engine whose initialisation got no net.
  ZEMErrorCode_ ConfigRunningEnv(std::shared_ptr<ZEMRTResource>& rt);
  // What every walk over the net begins with: nothing is valid, the inputs have their sizes.
  ZEMErrorCode_ BeginPass(ZEMRTResource& rt, std::shared_ptr<Tensors>& tensors);
  template <typename Produce>
  ZEMErrorCode_ ProduceOutput(size_t output, const Tensors& tensors, Produce produce);
  ZEMErrorCode_ RunAll(const Request& request);
  ZEMErrorCode_ RunOnce(const Request& request, int run);
  ZEMErrorCode_ CalcUnplanned(const std::shared_ptr<ZEMRTResource>& rt, Tensors& tensors,
                              uint64_t& bytes);

  std::shared_ptr<ZEMNet> net_;
  ZEMCalcResourceRequirement requirement_;
  bool disable_mem_reuse_ = false;
  std::vector<InputBlob> inputs_;  // in the order of the engine parameter, as outputs_
  std::vector<int> outputs_;
};

}  // namespace zem
