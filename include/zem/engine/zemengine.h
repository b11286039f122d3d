#pragma once

#include <memory>

#include "zem/core/zemtensor.h"
#include "zem_core.h"

namespace zem {

class ZEMContextInterface;

// What stands behind every engine handle. Hosts that link the class interface count on this order.
class ZEM_API ZEMEngineInterface {
 public:
  virtual ~ZEMEngineInterface() = default;
  virtual ZEMErrorCode_ Uninitialize() = 0;
  virtual ZEMErrorCode_ DoProcessInplace(void** buffers) = 0;
  virtual ZEMErrorCode_ DoProcess(void** inputs, void** outputs) = 0;
  // Null for no name, which engines of a fixed size don't need.
  virtual ZEMErrorCode_ GetBlobDimension(const char* name, ZEMBlobDimension_& dimension) = 0;
  virtual ZEMErrorCode_ SetDynamicBlobDimension(const char** names, ZEMBlobDimension_* dimensions,
                                                int* values, int count) = 0;
  virtual ZEMErrorCode_ ClearCalcCache() = 0;
  virtual ZEMErrorCode_ GetCalcResourceRequirement(ZEMCalcResourceRequirement& requirement) = 0;
  virtual ZEMErrorCode_ Config(const char* layer_name, const char* content) = 0;
  virtual ZEMErrorCode_ DoCalcNetGflops(void** inputs, void** outputs, double* gflops) = 0;
};

// Ties an engine to its context, which must outlive it, and to the handle monitor.
class ZEM_API ZEMEngine : public ZEMEngineInterface {
 public:
  explicit ZEMEngine(ZEMContextInterface* ctx);
  ZEMEngine(const ZEMEngine& other) = default;  // a copy is no registered handle
  ZEMEngine& operator=(const ZEMEngine& other) = default;

  ~ZEMEngine() override;
  ZEMErrorCode_ Uninitialize() override;
  ZEMErrorCode_ SetDynamicBlobDimension(const char** names, ZEMBlobDimension_* dimensions,
                                        int* values, int count) override;
  ZEMErrorCode_ GetCalcResourceRequirement(ZEMCalcResourceRequirement& requirement) override;
  ZEMErrorCode_ Config(const char* layer_name, const char* content) override;
  ZEMErrorCode_ DoCalcNetGflops(void** inputs, void** outputs, double* gflops) override;

  ZEMContextInterface* ctx() const { return ctx_; }

 private:
  ZEMContextInterface* ctx_;
};

// The right engine for a parameter on a plain context. `out` receives the engine also when its
// initialisation failed; the caller then destroys it.
ZEM_API ZEMErrorCode_ CreateZEMModelEngine(void* ctx, ZEMModelEngineParam_* param, ZEMEngine** out);
ZEM_API ZEMErrorCode_ CreateZEMLowlightEngine(void* ctx, int width, int height, int setting_a,
                                              int setting_b, ZEMRunningMode_ mode, ZEMEngine** out);
ZEM_API ZEMErrorCode_ CreateZEMVideoDenoiseEngine(void* ctx, int width, int height, int level,
                                                  ZEMRunningMode_ mode, ZEMEngine** out,
                                                  bool use_v2);
ZEM_API ZEMErrorCode_ DestroyZEMEngine(ZEMEngineInterface* engine);
struct EngineDeleter {
  void operator()(ZEMEngineInterface* engine) const { DestroyZEMEngine(engine); }
};
using OwnedEngine = std::unique_ptr<ZEMEngineInterface, EngineDeleter>;

}  // namespace zem
